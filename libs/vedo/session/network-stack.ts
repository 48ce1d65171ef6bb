import { boxModule } from '@/platform/native-modules';
import { errorMessage } from '@/utils/common/check';
import { within } from '@/utils/common/deadline';
import { logApp } from '@/utils/logger';

/** Opens and closes wait for the reset, so it must not hold them up for good. */
const DEADLINE_MS = 5_000;

/** Resolves to whether the reset worked; a build that has none needs none. Never rejects. */
export async function resetNetworkStack(): Promise<boolean> {
  const box = boxModule();
  if (!box?.resetNetworkStack) return true;
  try {
    const isDone = await within(
      box.resetNetworkStack().then(() => true),
      DEADLINE_MS,
      false,
    );
    if (!isDone) logApp('warn', '[VEdo] network stack reset still running', { deadlineMs: DEADLINE_MS });
    return isDone;
  } catch (error) {
    logApp('warn', '[VEdo] network stack reset failed', { error: errorMessage(error) });
    return false;
  }
}
