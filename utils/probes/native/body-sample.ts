import { base64Encode } from '@/utils/common/codec';

const SAMPLE_CHARS = 512;

/** The start of a page, one byte a character: enough to recognise a block page by its markup. */
export function v9EncodeBodySampleBase64(text: string): string {
  const length = Math.min(text.length, SAMPLE_CHARS);
  return base64Encode(Uint8Array.from({ length }, (_, at) => Math.min(text.charCodeAt(at), 255)));
}
