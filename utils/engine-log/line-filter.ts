import { createPause, linePieces } from '@/utils/long-text';

/** Reads whole lines, some at a time, and gives what is left of them all at the end. */
export interface LineFilter {
  read(lines: string): void;
  finish(): string;
}

/** The lines of a piece; the end of its last line opens no further one. */
export function linesOf(piece: string): string[] {
  return (piece.endsWith('\n') ? piece.slice(0, -1) : piece).split('\n');
}

export function filterText(text: string, filter: LineFilter): string {
  for (const lines of linePieces(text)) filter.read(lines);
  return filter.finish();
}

/** Like `filterText`, and shares the event loop meanwhile. */
export async function filterLongText(text: string, filter: LineFilter): Promise<string> {
  const pause = createPause();
  for (const lines of linePieces(text)) {
    filter.read(lines);
    await pause();
  }
  return filter.finish();
}
