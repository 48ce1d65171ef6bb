import { windowErrors } from '@/platform/global-errors';

/** Leaves the newest crash in the browser's storage, where a developer finds it after a reload. */
export function keepLastCrash(record: object): void {
  try {
    windowErrors?.keep('last_crash_info', JSON.stringify(record));
  } catch {
    // A full or refused storage must not hide the crash itself, which is logged next.
  }
}

/*
 * The next start finds no crash to report: each one is logged and sent when it happens, and a
 * phone has no storage that can be written at once while the app goes down.
 */

export async function getLastCrashInfo(): Promise<null> {
  return null;
}

/** Resolves to whether a record was removed. */
export async function clearCrashInfo(): Promise<boolean> {
  return false;
}

export async function checkAndLogLastCrash(): Promise<void> {}
