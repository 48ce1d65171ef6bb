/** A mailed code while it is typed: each cell is empty or one digit. */
type CodeCells = readonly string[];

export const CODE_LENGTH = 6;
export const EMPTY_CODE: CodeCells = Array<string>(CODE_LENGTH).fill('');

/**
 * Takes an edit of one cell. Several digits at once, from a paste or the keyboard's suggestion, run
 * on into the cells behind it. `next` is the cell to go on with, or null to stay.
 */
export function editCode(cells: CodeCells, at: number, text: string): { cells: CodeCells; next: number | null } {
  const digits = text.replace(/[^0-9]/g, '').slice(0, CODE_LENGTH - at);
  const taken = digits === '' ? [''] : [...digits];
  const next = Math.min(at + digits.length, CODE_LENGTH - 1);
  return { cells: cells.map((cell, i) => taken[i - at] ?? cell), next: next === at ? null : next };
}
