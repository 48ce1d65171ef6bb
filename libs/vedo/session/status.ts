/*
 * Asks the native part for the tunnel's status and gives it back in the spelling that callers
 * compare with. A late, empty or failing answer is thrown into the one catch, logged there and
 * turned into 'unknown', so callers need no error path of their own.
 */
import { boxModule } from '@/platform/native-modules';
import { asRecord, asTrimmedText, errorMessage } from '@/utils/common/check';
import { LATE, within } from '@/utils/common/deadline';
import { logApp } from '@/utils/logger';
import { StatusDedup } from '@/utils/logs/engine-log';

const DEADLINE_MS = 2_500;
const platform = 'android';

/** What callers compare the answer with, letter by letter. */
const KNOWN = [
  'connected',
  'disconnected',
  'invalid',
  'notInitialized',
  'connecting',
  'disconnecting',
  'reasserting',
];

function toStatus(answer: unknown): string | null {
  // The answer may be a record with a `code` or the bare value. 'CONNECTED' becomes 'connected',
  // while a word outside the list is passed on, trimmed, in the engine's own spelling.
  const text = asTrimmedText(asRecord(answer)?.code ?? answer);
  return KNOWN.find((known) => known.toLowerCase() === text?.toLowerCase()) ?? text;
}

export function createStatusReader() {
  const dedup = new StatusDedup<string>();

  /** The engine's status, or "unknown" when it cannot be read in time. Works before any initialisation. */
  return async function getStatus(): Promise<string> {
    try {
      const box = boxModule();
      if (!box?.getStatus) throw new Error('native getStatus unavailable');
      const answer = await within(box.getStatus(), DEADLINE_MS, LATE);
      const status = answer === LATE ? null : toStatus(answer);
      if (status === null) throw new Error(answer === LATE ? `no answer within ${DEADLINE_MS}ms` : 'empty answer');
      if (dedup.shouldEmit(status)) logApp('info', '[VEdo] getStatus 結果', { platform, status });
      return status;
    } catch (error) {
      logApp('error', '[VEdo] getStatus 失敗', { platform, error: errorMessage(error) });
      return 'unknown';
    }
  };
}
