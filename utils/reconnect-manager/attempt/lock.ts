import { connectionManager } from '@/utils/connection-manager';

/** Settles when the attempt that has the switch lock lets go: once overtaken, it still waits for the engine. */
let holder: Promise<void> | null = null;

export const attemptUnderWay = (): Promise<void> | null => holder;

/** Has the switch lock while it works. False when somebody else has it. */
export async function underSwitchLock(reason: string, work: () => Promise<unknown>): Promise<boolean> {
  const lock = connectionManager.tryAcquireSwitchLock(reason);
  if (lock === 0) return false;
  let letGo = (): void => undefined;
  const own = (holder = new Promise<void>((resolve) => (letGo = resolve)));
  try {
    await work();
  } finally {
    if (holder === own) holder = null;
    connectionManager.releaseSwitchLock(lock);
    letGo();
  }
  return true;
}
