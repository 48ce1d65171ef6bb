/**
 * "admin" hides credentials, keys and engine configuration: it is for what support reads.
 * "public" also hides device identifiers and network endpoints: it is for what the device shows.
 */
export type RedactionMode = 'admin' | 'public';

const ADMIN_WORDS = [
  'authorization',
  'bearer',
  'token',
  'refresh',
  'password',
  'secret',
  'privateKey',
  'private_key',
  'profile',
  'config',
  'outbounds',
  'providerConfiguration',
  'public_key',
  'uuid',
  'shortId',
  'short_id',
  'publicKey',
];

const ENDPOINT_WORDS = [
  'deviceId',
  'deviceFingerprint',
  'sni',
  'wsHost',
  'preferredIPs',
  'backupDomains',
  'server',
  'lineIP',
  'cdnDomain',
  'ip',
  'serverPort',
  'port',
];

/** Sources of the patterns that find a key word, in any case, also inside a longer name. */
export const KEY_WORDS: Record<RedactionMode, string> = {
  admin: ADMIN_WORDS.join('|'),
  public: [...ADMIN_WORDS, ...ENDPOINT_WORDS].join('|'),
};

const KEY_NAMES: Record<RedactionMode, RegExp> = {
  admin: new RegExp(KEY_WORDS.admin, 'i'),
  public: new RegExp(KEY_WORDS.public, 'i'),
};

export function isHiddenKey(name: string, mode: RedactionMode): boolean {
  return KEY_NAMES[mode].test(name);
}
