import { files } from '@/platform/files';
import { createPause, linePieces } from '@/utils/common/long-text';
import { appendLogLine } from '@/utils/logger';

const EXPORT_DIRECTORY = 'log-exports';
const STEM_LENGTH = 80;
/** A phone writes on the event loop, so megabytes go in several writes. */
const WRITE_CHARS = 131_072;

const sanitizeStem = (stem: string) => stem.replace(/[^\w.-]/g, '_').slice(0, STEM_LENGTH) || 'log-export';

const ensureExportDir = () => files.makeDirectory('cache', EXPORT_DIRECTORY);

/** Resolves to the new file's address. The file stays: the app that it goes to may read it much later. */
export async function writeShareFile(text: string, stem: string): Promise<string> {
  const path = `${EXPORT_DIRECTORY}/${sanitizeStem(stem)}-${Date.now()}.txt`;
  await ensureExportDir();
  await files.writeText('cache', path, '');
  const pause = createPause();
  for (const lines of linePieces(text, WRITE_CHARS)) {
    await appendLogLine({ root: 'cache', path }, lines);
    await pause();
  }
  return files.uri('cache', path);
}
