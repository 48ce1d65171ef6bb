// For its effect: the lock can be enrolled before the app first asks for it.
import '@/platform/biometrics.web';
import { veltraneEngine } from '@/platform/native-modules.web';
import { DEVELOPMENT_PLAIN_ACCOUNT } from '@/settings/development';
import { auth } from '@/utils/account/auth';
import { BRAND_FEATURES } from '@/utils/brand';
import { errorMessage } from '@/utils/common/check';

/** Browser tests and the developer console find the sign-in's operations here: `globalThis.veltraneAuth`. */
export type BrowserAuthControl = typeof auth;

function signInAfterRestore(username: string): void {
  const stop = auth.subscribe(() => {
    const { isLoading, session } = auth.getState();
    if (isLoading) return;
    stop();
    if (session) return;
    auth.signIn(username, DEVELOPMENT_PLAIN_ACCOUNT.password).catch((error: unknown) => {
      console.error(`"${username}" could not be signed in:`, errorMessage(error));
    });
  });
}

/**
 * `/?brand=plain` makes this tab a brand without member sign-in, until `/?brand=veltrane`. Such a brand's sign-in screen
 * can sign nobody in, so the door does it: as `&account=daily` says, or not at all after an empty `&account=`.
 */
export function openDoor(): void {
  Object.assign(globalThis, { veltraneAuth: auth });
  const query = new URLSearchParams(location.search);
  const brand = query.get('brand');
  if (!brand) return;
  veltraneEngine.configure({ b: brand });
  const username = query.get('account') ?? DEVELOPMENT_PLAIN_ACCOUNT.username;
  if (username && !BRAND_FEATURES.memberAuthEnabled) signInAfterRestore(username);
}
