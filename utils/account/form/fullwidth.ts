type CodePointRange = readonly [first: number, last: number];

const KINDS = ['letter', 'digit', 'symbol', 'space'] as const;
type FullwidthKind = (typeof KINDS)[number];

/** The full-width forms of ASCII, the ideographic space and the ideographic full stop. */
export const EMAIL_FULLWIDTH_RANGES: readonly CodePointRange[] = Object.freeze([
  [0xff01, 0xff5e],
  [0x3000, 0x3000],
  [0x3002, 0x3002],
] as const);
export const FULLWIDTH_EMAIL_MESSAGE = '邮箱不能包含全角字符，请切换为半角后重新输入。';
export const FULLWIDTH_EMAIL_MARKER = '[vpn618] email fullwidth blocked';

function kindOf(point: number): FullwidthKind {
  if (point === 0x3000) return 'space';
  const ascii = String.fromCodePoint(Math.max(0, point - 0xfee0));
  if (/[A-Za-z]/.test(ascii)) return 'letter';
  return /[0-9]/.test(ascii) ? 'digit' : 'symbol';
}

/** Finds characters that a Chinese keyboard puts in the place of plain ones. */
export function findFullwidth(text: string, ranges = EMAIL_FULLWIDTH_RANGES): { hit: boolean; kinds: FullwidthKind[] } {
  const points = Array.from(text, (character) => character.codePointAt(0) ?? 0);
  const hits = points.filter((point) => ranges.some(([first, last]) => point >= first && point <= last));
  const found = new Set(hits.map(kindOf));
  const kinds = KINDS.filter((kind) => found.has(kind));
  return { hit: kinds.length > 0, kinds };
}
