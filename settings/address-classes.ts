/**
 * Where dialled and resolved IPv4 addresses belong. Every entry is a text prefix of the
 * dotted form and ends with a dot.
 */

/** Answers of poisoned name resolution point here. */
export const KNOWN_POISON_PREFIXES: readonly string[] = ['31.13.'];

export const SPECIAL_USE_PREFIXES: readonly string[] = ['0.', '127.', '10.', '192.168.', '169.254.'];

export const GOOGLE_PREFIXES: readonly string[] = [
  '64.233.',
  '66.102.',
  '66.249.',
  '74.125.',
  '108.177.',
  '142.250.',
  '142.251.',
  '172.217.',
  '172.253.',
  '173.194.',
  '192.178.',
  '209.85.',
  '216.58.',
  '216.239.',
  '74.114.24.',
  '74.114.25.',
  '74.114.26.',
  '74.114.27.',
  '74.114.28.',
  '74.114.29.',
  '74.114.30.',
  '74.114.31.',
];
export const GOOGLE_CLOUD_PREFIXES: readonly string[] = ['34.'];

/** Carrier networks in which reverse proxies for well-known hosts have been seen. */
export const CN_REVERSE_PROXY_SUSPECT_CIDR: readonly string[] = [
  '36.156.',
  '39.156.',
  '111.13.',
  '112.60.',
  '117.135.',
  '120.192.',
  '183.192.',
];
/** Version of the list above, reported beside every verdict. */
export const CN_CIDR_LIST_VERSION = '2026-05-26';

/** The service's own exits in data centres. */
export const DATACENTER_EXIT_PREFIXES: readonly string[] = ['13.250.', '18.136.'];

export const GOOGLE_FAMILY_NAMES: readonly string[] = [
  'googlevideo.com',
  'm.youtube.com',
  'youtube.com',
  'gstatic.com',
  'googleapis.com',
  'accounts.google.com',
];
