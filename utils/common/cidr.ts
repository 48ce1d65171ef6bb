/**
 * Finds the first range in a list of IPv4 CIDR texts that holds an address. Texts that cannot be
 * parsed are skipped, and an address that cannot be parsed matches nothing.
 */
interface Range {
  base: number;
  mask: number;
  raw: string;
}

/**
 * Keyed by the list object itself, so a list must not be changed in place after its first lookup.
 */
const parsedLists = new WeakMap<readonly string[], Range[]>();

/** An IPv4 address as an unsigned 32-bit number. */
function parseAddress(text: string): number | null {
  const parts = /^(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})$/.exec(text.trim())?.slice(1).map(Number);
  if (!parts || parts.some((part) => part > 255)) return null;
  return parts.reduce((address, part) => address * 256 + part);
}

function parseRange(raw: string): Range[] {
  const [, addressText = '', prefixText] = /^(.*)\/(\d+)$/.exec(raw) ?? [];
  const address = parseAddress(addressText);
  const prefix = Number(prefixText);
  if (address === null || prefix > 32) return [];
  // A prefix of 24 gives 2^32 - 2^8, or 0xffffff00. The bitwise and yields a signed number, so
  // base and lookup both need >>> 0 to compare.
  const mask = 2 ** 32 - 2 ** (32 - prefix);
  return [{ base: (address & mask) >>> 0, mask, raw }];
}

export function whichCidr(ip: string, list: readonly string[]): string | null {
  const address = parseAddress(ip);
  if (address === null) return null;
  const ranges = parsedLists.get(list) ?? list.flatMap(parseRange);
  parsedLists.set(list, ranges);
  return ranges.find(({ base, mask }) => (address & mask) >>> 0 === base)?.raw ?? null;
}

export const matchCidr = (ip: string, list: readonly string[]): boolean => whichCidr(ip, list) !== null;
