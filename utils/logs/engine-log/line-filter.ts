import { createPause, linePieces } from '@/utils/common/long-text';

export interface LineFilter {
  /** Reads whole lines, some at a time, and gives those that take their place. */
  read(lines: string): string[];
  /** The lines that follow the last one. */
  finish(): string[];
}

/** The lines of a piece; the end of its last line opens no further one. */
export function linesOf(piece: string): string[] {
  return (piece.endsWith('\n') ? piece.slice(0, -1) : piece).split('\n');
}

/** Lines are joined piece by piece: tens of thousands in one go would hold the event loop. */
const asPiece = (lines: string[]) => (lines.length > 0 ? [lines.join('\n')] : []);

export function filterText(text: string, filter: LineFilter): string {
  const kept = [...linePieces(text)].flatMap((lines) => asPiece(filter.read(lines)));
  return [...kept, ...filter.finish()].join('\n');
}

/** Like `filterText`, and shares the event loop meanwhile. */
export async function filterLongText(text: string, filter: LineFilter): Promise<string> {
  const pause = createPause();
  const kept: string[] = [];
  for (const lines of linePieces(text)) {
    kept.push(...asPiece(filter.read(lines)));
    await pause();
  }
  const filtered = [...kept, ...filter.finish()].join('\n');
  await pause();
  return filtered;
}
