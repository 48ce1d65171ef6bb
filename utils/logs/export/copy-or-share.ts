import { copyText } from '@/platform/clipboard';
import { shareFile, shareText } from '@/platform/share';
import { approxByteLength } from './measure';
import { writeShareFile } from './share-file';

const CLIPBOARD_LIMIT_BYTES = 512_000;

export interface CopyOrShareOptions {
  filenameStem: string;
  shareTitle?: string;
  /** Passes the clipboard over. */
  forceShare?: boolean;
}

export interface CopyOrShareResult {
  mode: 'clipboard' | 'shared-file' | 'shared-text';
  bytes: number;
}

const tryClipboard = (text: string) => copyText(text).catch(() => false);

function tryFile(text: string, stem: string, title: string): Promise<boolean> {
  return writeShareFile(text, stem)
    .then((uri) => shareFile(uri, { mimeType: 'text/plain', title }))
    .then(() => true, () => false);
}

/** Hands a text of any size to the member by the first way that works. Rejects only when the last one fails too. */
export async function copyOrShareLogText(text: string, options: CopyOrShareOptions): Promise<CopyOrShareResult> {
  const { filenameStem, shareTitle = '日誌', forceShare = false } = options;
  const bytes = await approxByteLength(text);
  if (!forceShare && bytes <= CLIPBOARD_LIMIT_BYTES && (await tryClipboard(text))) return { mode: 'clipboard', bytes };
  if (await tryFile(text, filenameStem, shareTitle)) return { mode: 'shared-file', bytes };
  try {
    await shareText(text, shareTitle);
    return { mode: 'shared-text', bytes };
  } catch (error) {
    throw error instanceof Error ? error : new Error(String(error ?? 'copy_or_share_failed'));
  }
}

export function describeCopyResult({ mode, bytes }: CopyOrShareResult, lines: number): string {
  const kilobytes = (bytes / 1024).toFixed(1);
  return {
    clipboard: `已複製 ${lines} 條日誌到剪貼板`,
    'shared-file': `日誌過大(${kilobytes} KB),已匯出為檔案,請從分享面板選擇傳送方式`,
    'shared-text': `已開啟分享面板(${lines} 條日誌,${kilobytes} KB)`,
  }[mode];
}
