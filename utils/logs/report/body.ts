import { Gzip } from 'fflate';
import { base64Encode, utf8Encode } from '@/utils/common/codec';
import { createPause, linePieces } from '@/utils/common/long-text';
import type { LogEntry } from './types';

/** The compression takes the longest of all steps. */
const JSON_STEP = 8_192;
/** Whole groups of three bytes, so that the encoded slices join up. */
const BASE64_STEP = 6_144;

interface ReportFields {
  trigger: string;
  requestId: string | undefined;
  systemInfo: unknown;
}

/** The report's JSON text in short parts: logs of megabytes must not be written in one go. */
export function* jsonParts(fields: ReportFields, logs: readonly LogEntry[]): Generator<string, void> {
  yield `${JSON.stringify(fields).slice(0, -1)},"logs":[`;
  for (const [at, { content, ...facts }] of logs.entries()) {
    yield `${at === 0 ? '' : ','}{"content":"`;
    for (const lines of linePieces(content, JSON_STEP)) yield JSON.stringify(lines).slice(1, -1);
    yield `",${JSON.stringify(facts).slice(1)}`;
  }
  yield ']}';
}

async function gzip(parts: Iterable<string>): Promise<Uint8Array> {
  const pause = createPause();
  const chunks: Uint8Array[] = [];
  const stream = new Gzip((chunk) => void chunks.push(chunk));
  for (const part of parts) {
    stream.push(utf8Encode(part));
    await pause();
  }
  stream.push(new Uint8Array(), true);
  const bytes = new Uint8Array(chunks.reduce((length, chunk) => length + chunk.length, 0));
  let at = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, at);
    at += chunk.length;
  }
  return bytes;
}

/** The text compressed and as Base64, shared out over the event loop. */
export async function compressToBase64(parts: Iterable<string>): Promise<string> {
  const bytes = await gzip(parts);
  const pause = createPause();
  const encoded: string[] = [];
  for (let at = 0; at < bytes.length; at += BASE64_STEP) {
    encoded.push(base64Encode(bytes.subarray(at, at + BASE64_STEP)));
    await pause();
  }
  return encoded.join('');
}
