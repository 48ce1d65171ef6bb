import { removePushToken } from '@/utils/account/push-registration';
import { within } from '@/utils/common/deadline';

/** On a filtered network a request may hang for minutes; the member does not wait for that. */
const LONGEST_WAIT_MS = 10_000;

/** Tells the service of a sign-out, while the tokens still stand. Never rejects. */
export async function sayFarewell(logOut: () => Promise<void>): Promise<void> {
  const until = Date.now() + LONGEST_WAIT_MS;
  await within(removePushToken(), LONGEST_WAIT_MS, undefined);
  // The tokens are read only now, as the call before may have renewed them. The store works in order, so
  // the logout has them even when no time is left to wait for it and they are deleted next.
  await within(logOut(), Math.max(0, until - Date.now()), undefined).catch(() => undefined);
}
