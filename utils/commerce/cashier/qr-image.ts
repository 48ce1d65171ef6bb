import { files } from '@/platform/files';
import { httpRequest } from '@/platform/http';
import { shareFile } from '@/platform/share';
import { systemClock, type Clock } from '@/utils/common/clock';
import { base64Decode } from '@/utils/common/codec';
import { startDeadline } from '@/utils/common/deadline';
import { classifyQrSrc } from './urls';

/** Of a data URL in characters, of a download in bytes. */
const LARGEST_IMAGE = 4_194_304;
/** No other press is taken while a download runs, so it must end. */
const DOWNLOAD_TIMEOUT_MS = 30_000;

type QrOutcome = 'shared' | 'too_large' | 'blocked' | 'unsupported';

function decode(dataUrl: string): Uint8Array | null {
  return dataUrl.length > LARGEST_IMAGE ? null : base64Decode(dataUrl.slice(dataUrl.indexOf(',') + 1));
}

async function download(url: string, clock: Clock): Promise<Uint8Array | null> {
  const deadline = startDeadline(DOWNLOAD_TIMEOUT_MS, undefined, clock);
  try {
    const reply = await httpRequest(url, { signal: deadline.signal, cleartext: true, bodyLimit: LARGEST_IMAGE });
    if (!reply.ok) throw new Error(`the picture's host answered ${reply.status}`);
    const bytes = await reply.bytes();
    return bytes.length > LARGEST_IMAGE ? null : bytes;
  } finally {
    deadline.end();
  }
}

async function writeToCache(name: string, bytes: Uint8Array): Promise<void> {
  const file = await files.open('cache', name);
  try {
    await file.write(bytes);
  } finally {
    await file.close();
  }
}

/** Saves a picture of the payment page and opens the share sheet on it. Rejects when the download or the file fails. */
export async function shareQrImage(src: string, pageOrigin: string | null, clock = systemClock): Promise<QrOutcome> {
  const kind = classifyQrSrc(src, pageOrigin);
  if (kind === 'blocked' || kind === 'unsupported') return kind;
  const bytes = kind === 'data' ? decode(src) : await download(src, clock);
  if (!bytes) return 'too_large';

  // The file stays: the app that was chosen reads it after the sheet has closed.
  const name = `kelo-qr-${clock.now()}.png`;
  await writeToCache(name, bytes);
  await shareFile(files.uri('cache', name), { mimeType: 'image/png', title: '保存二维码' });
  return 'shared';
}
