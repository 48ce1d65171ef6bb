import { boxModule, type BoxModule } from '@/platform/native-modules';
import { asTrimmedText, errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { nativeAnswer } from '../native-answer';

const MAX_ATTEMPTS = 2;

/** The engine's rule sets are not in place, so that no profile can be built. */
export class SrsEmbeddedPrepareError extends Error {
  override readonly name = 'SrsEmbeddedPrepareError';
  readonly code = 'SRS_EMBEDDED_PREPARE_FAILED';

  constructor(reason: string, cause?: unknown) {
    super(`SRS_EMBEDDED_PREPARE_FAILED: ${reason}`, { cause });
  }
}

/** The rule sets come with the app, so there is nothing to refresh. */
export async function maybeRefreshSrsBundle(dir: string): Promise<{ kind: 'skipped'; reason: string }> {
  return { kind: 'skipped', reason: dir === '' ? 'no-cache-dir' : 'phase4-bundled-srs-flag' };
}

function refreshInBackground(dir: string): void {
  maybeRefreshSrsBundle(dir).then(
    ({ kind }) => logApp('info', '[srs] remote refresh attempt', { kind }),
    (error) => logApp('warn', '[srs] remote refresh threw', { error: errorMessage(error) }),
  );
}

/** The directory of the engine's rule sets, which every profile request names. */
export function createSrsDirectory() {
  let directory: string | null = null;
  let warming: Promise<string> | null = null;

  async function prepare(box: BoxModule): Promise<string> {
    let failure: unknown;
    for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
      try {
        const path = asTrimmedText(await nativeAnswer(box.getSrsCacheDir?.(), 'rule-set extraction'));
        if (path === null) throw new Error('native getSrsCacheDir returned an empty path');
        directory = path;
        refreshInBackground(path);
        return path;
      } catch (error) {
        failure = error;
        const data = { attempt, maxAttempts: MAX_ATTEMPTS, error: errorMessage(error) };
        logApp('warn', '[srs] embedded prepare attempt failed', data);
      }
    }
    throw new SrsEmbeddedPrepareError('native extraction failed', failure);
  }

  return {
    /** Await it before every profile request; after the first success it answers at once. */
    async warmSrsCacheDir(): Promise<string> {
      if (directory !== null) return directory;
      if (warming) return warming;
      const box = boxModule();
      if (!box?.getSrsCacheDir) throw new SrsEmbeddedPrepareError('native getSrsCacheDir bridge unavailable');
      warming = prepare(box).finally(() => {
        warming = null;
      });
      return warming;
    },

    getSrsCacheDirSync(): string {
      if (directory !== null) return directory;
      throw new SrsEmbeddedPrepareError('config build attempted before embedded SRS was ready');
    },
  };
}

export const { warmSrsCacheDir, getSrsCacheDirSync } = createSrsDirectory();
