import { createHash } from 'node:crypto';
import { crc32, deflateSync } from 'node:zlib';

const SIDE = 29;
const PIXELS_A_CELL = 8;
const PNG_SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');
/** The middles of the three squares by which a scanner finds a code. */
const MARKS = [[3, 3], [SIDE - 4, 3], [3, SIDE - 4]] as const;

/** Rows of dark and light cells that look like a QR code and differ from text to text. No scanner reads them. */
export function codeCells(text: string): boolean[][] {
  return Array.from({ length: SIDE }, (_, y) => {
    const noise = createHash('sha256').update(`${text} ${y}`).digest();
    return Array.from({ length: SIDE }, (_, x) => {
      const ring = Math.min(...MARKS.map(([markX, markY]) => Math.max(Math.abs(x - markX), Math.abs(y - markY))));
      return ring <= 4 ? ring !== 2 && ring !== 4 : noise.readUInt8(x) < 128;
    });
  });
}

function word(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return bytes;
}

function chunk(type: string, data: Buffer): Buffer {
  const named = Buffer.concat([Buffer.from(type), data]);
  return Buffer.concat([word(data.length), named, word(crc32(named))]);
}

/** The cells as a PNG of one bit a pixel, so that a cell is one byte wide. */
export function codePng(cells: boolean[][]): Buffer {
  const lines = cells.flatMap((row) => {
    const line = Buffer.from([0, ...row.map((isDark) => (isDark ? 0 : 255))]);
    return Array.from({ length: PIXELS_A_CELL }, () => line);
  });
  const header = Buffer.concat([word(lines.length), word(lines.length), Buffer.from([1, 0, 0, 0, 0])]);
  const picture = deflateSync(Buffer.concat(lines));
  return Buffer.concat([PNG_SIGNATURE, chunk('IHDR', header), chunk('IDAT', picture), chunk('IEND', Buffer.alloc(0))]);
}
