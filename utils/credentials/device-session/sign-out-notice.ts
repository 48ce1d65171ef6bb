import { keyValue } from '@/platform/key-value';
import { asRecord, asText, parseJson } from '@/utils/common/check';
import { hasPromptScreen, showBrandedAlert } from '@/utils/notices/prompt';

/** Holds the notice until it has been read: the app may have no screen, and may end before it has one again. */
const KEY = 'signOutNotice:unread:v1';

export interface SignOutNotice {
  title: string;
  message: string;
}

export async function readUnreadNotice(): Promise<SignOutNotice | null> {
  const stored = asRecord(parseJson((await keyValue.get(KEY)) ?? ''));
  const [title, message] = [asText(stored?.['title']), asText(stored?.['message'])];
  return title && message ? { title, message } : null;
}

/** Tells the member why he has to sign in again. Resolves when he has closed the alert, or there is no screen for it. */
export async function tellOfSignOut(notice: SignOutNotice): Promise<void> {
  keyValue.set(KEY, JSON.stringify(notice)).catch(() => undefined); // With a screen he reads it all the same.
  await showBrandedAlert({ ...notice, iconName: 'error-outline' });
  // An alert that went with its screen has perhaps never been seen.
  if (hasPromptScreen()) await keyValue.remove(KEY);
}
