import { windowErrors } from '@/platform/global-errors';

/** Leaves the newest crash in the browser's storage, where a developer finds it after a reload. */
export function keepLastCrash(record: object): void {
  try {
    windowErrors?.keep('last_crash_info', JSON.stringify(record));
  } catch {
    // A full or refused storage must not hide the crash itself, which is logged next.
  }
}
