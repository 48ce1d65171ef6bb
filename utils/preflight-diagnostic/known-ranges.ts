/** The order of each table counts: a verdict names the first range that holds an address. */

export const KNOWN_GOOGLE_CIDRS = [
  '8.8.8.0/24', '8.34.208.0/20', '8.35.192.0/20', '142.250.0.0/15', '172.217.0.0/16', '64.233.160.0/19',
  '216.58.192.0/19', '74.125.0.0/16', '209.85.128.0/17',
] as const;

/**
 * The control lookup is believed only if its address falls in one of these ranges.
 */
export const KNOWN_CLOUDFLARE_CIDRS = [
  '104.16.0.0/13', '104.24.0.0/14', '162.158.0.0/15', '172.64.0.0/13', '173.245.48.0/20', '188.114.96.0/20',
  '190.93.240.0/20', '197.234.240.0/22', '198.41.128.0/17', '131.0.72.0/22', '141.101.64.0/18', '108.162.192.0/18',
  '103.21.244.0/22', '103.22.200.0/22', '103.31.4.0/22',
] as const;

/** Where the national filter's forged answers point. */
export const KNOWN_GFW_POISON_CIDRS = [
  '157.240.0.0/16', '31.13.0.0/16', '173.252.64.0/19', '69.171.224.0/19', '66.220.144.0/20', '129.134.0.0/17',
  '104.244.40.0/21', '199.59.148.0/22', '162.125.0.0/16', '140.82.112.0/20',
] as const;

/** Networks of mainland carriers. */
export const KNOWN_CN_CARRIER_CIDRS = [
  '47.74.0.0/15', '47.88.0.0/14', '47.92.0.0/14', '47.96.0.0/11', '120.24.0.0/14', '120.76.0.0/15', '120.78.0.0/15',
  '121.40.0.0/14', '49.51.0.0/16', '49.232.0.0/14', '101.32.0.0/16', '129.226.0.0/16', '170.106.0.0/16',
  '111.0.0.0/10', '117.128.0.0/10', '183.192.0.0/10', '211.136.0.0/14', '211.140.0.0/15', '218.6.0.0/16',
  '218.24.0.0/14', '221.0.0.0/13', '202.96.0.0/14', '202.100.0.0/14', '219.130.0.0/16',
] as const;

interface Range {
  base: number;
  mask: number;
  raw: string;
}

/**
 * Keyed by the array itself, so a list is parsed once and must not be changed after its first use.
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
  // Text without a numeric prefix yields an empty address and is dropped by the null check; its
  // prefix is NaN, which `> 32` would let through.
  if (address === null || prefix > 32) return [];
  // For /13 this is 2^32 - 2^19 = 4294443008, or 255.248.0.0. For /0 it is 0, which matches every
  // address; a shift by 32 would not give that.
  const mask = 2 ** 32 - 2 ** (32 - prefix);
  // `&` yields a signed number, so `>>> 0` makes it unsigned again. Masking the base also allows a
  // range written with host bits set.
  return [{ base: (address & mask) >>> 0, mask, raw }];
}

export function whichCidr(ip: string, list: readonly string[]): string | null {
  const address = parseAddress(ip);
  if (address === null) return null;
  const ranges = parsedLists.get(list) ?? list.flatMap(parseRange);
  parsedLists.set(list, ranges);
  // The first match in list order wins, not the narrowest, and it is returned as it was written.
  return ranges.find(({ base, mask }) => (address & mask) >>> 0 === base)?.raw ?? null;
}

export const matchCidr = (ip: string, list: readonly string[]): boolean => whichCidr(ip, list) !== null;
