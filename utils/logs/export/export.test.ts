import { copyText } from '@/platform/clipboard';
import { shareFile, shareText } from '@/platform/share';
import { contents, failing, files } from '@/tests/platform/files';
import { buildDayExport, copyOrShareLogText, describeCopyResult } from './index';

jest.mock('@/platform/clipboard', () => ({ copyText: jest.fn() }));
jest.mock('@/platform/share', () => ({ shareFile: jest.fn(), shareText: jest.fn() }));

const NAMES = { filenameStem: '../日誌 a.b' };
/** 512,000 bytes in far fewer characters. */
const AT_THE_LIMIT = `${'日'.repeat(33)}\n`.repeat(5_120);

const refuseClipboard = () => jest.mocked(copyText).mockResolvedValue(false);
const refuseFile = () => jest.mocked(shareFile).mockRejectedValue(new Error('no sheet'));

beforeEach(() => {
  contents.clear();
  failing.clear();
  jest.resetAllMocks();
  jest.mocked(copyText).mockResolvedValue(true);
});

test('one byte over the limit, the text leaves as a file', async () => {
  expect(await copyOrShareLogText(AT_THE_LIMIT, NAMES)).toEqual({ mode: 'clipboard', bytes: 512_000 });
  expect(await copyOrShareLogText(`${AT_THE_LIMIT}!`, NAMES)).toEqual({ mode: 'shared-file', bytes: 512_001 });
  expect(copyText).toHaveBeenCalledTimes(1);
  const [uri = '', options] = jest.mocked(shareFile).mock.calls[0] ?? [];
  expect(uri).toMatch(/^file:\/\/\/cache\/log-exports\/\.\.____a\.b-\d{13}\.txt$/);
  expect(options).toEqual({ mimeType: 'text/plain', title: '日誌' });
  expect(await files.readText('cache', uri.replace('file:///cache/', ''))).toBe(`${AT_THE_LIMIT}!`);
});

const AS_FILE = '日誌過大(1.5 KB),已匯出為檔案,請從分享面板選擇傳送方式';
const AS_TEXT = '已開啟分享面板(7 條日誌,1.5 KB)';

test.each<[string, () => unknown, boolean, string]>([
  ['nothing in the way', () => undefined, false, '已複製 7 條日誌到剪貼板'],
  ['the wish to share', () => undefined, true, AS_FILE],
  ['a clipboard that refuses', refuseClipboard, false, AS_FILE],
  ['a clipboard that fails', () => jest.mocked(copyText).mockRejectedValue(new Error('gone')), false, AS_FILE],
  ['a full disk', () => failing.add('writeText'), true, AS_TEXT],
  ['no sheet for files', refuseFile, true, AS_TEXT],
])('a short text with %s', async (_, prepare, forceShare, message) => {
  prepare();
  expect(describeCopyResult(await copyOrShareLogText('a'.repeat(1_536), { ...NAMES, forceShare }), 7)).toBe(message);
  expect(shareText).toHaveBeenCalledTimes(message === AS_TEXT ? 1 : 0);
});

test.each([
  [new Error('closed'), 'closed'],
  ['words', 'words'],
  [null, 'copy_or_share_failed'],
])('when the last way fails with %s, so does the export', async (thrown, message) => {
  refuseClipboard();
  refuseFile();
  jest.mocked(shareText).mockRejectedValue(thrown);
  await expect(copyOrShareLogText('a', NAMES)).rejects.toEqual(new Error(message));
});

test("a day's export counts its filled lines and hides addresses", async () => {
  await files.writeText('documents', 'logs/app-2026-03-05.log', 'one\n \t\n\nip=203.0.113.9\n');
  expect(await buildDayExport('2026-03-04', 0)).toBeNull();
  expect((await buildDayExport('2026-03-05', 0))?.text).toBe(`=== Debug Log Export ===
Date: 2026-03-05
Exported: 1970-01-01T00:00:00.000Z
Platform: android 34
Total Lines: 3
========================

=== 应用日志 ===\none\n \t\n\nip=[REDACTED]\n`);
});
