import { sleep } from '@/utils/common/clock';
import { tokenManager } from '@/utils/credentials/token-manager';

const POLL_MS = 200;

async function hasToken(): Promise<boolean> {
  try {
    return Boolean(await tokenManager.getBearerToken());
  } catch {
    // A token that cannot be read is none.
    return false;
  }
}

/** Waits for a signed-in session; false when the time passed without one. */
export async function awaitAuthReady(limitMs: number): Promise<boolean> {
  const start = Date.now();
  while (!(await hasToken())) {
    await sleep(POLL_MS);
    if (Date.now() - start >= limitMs) return false;
  }
  return true;
}
