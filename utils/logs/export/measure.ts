import { utf8Encode } from '@/utils/common/codec';
import { createPause, linePieces } from '@/utils/common/long-text';

/** Piece by piece: a day's log may have megabytes, and the screen must go on drawing. */
async function sumOver(text: string, measure: (lines: string) => number): Promise<number> {
  const pause = createPause();
  let sum = 0;
  for (const lines of linePieces(text)) {
    sum += measure(lines);
    await pause();
  }
  return sum;
}

export const approxByteLength = (text: string) => sumOver(text, (lines) => utf8Encode(lines).length);

export const countFilledLines = (text: string) =>
  sumOver(text, (lines) => lines.split('\n').filter((line) => line.trim() !== '').length);
