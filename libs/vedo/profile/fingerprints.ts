import { asRecord } from '@/utils/common/check';
import { trimmed } from './config-values';

const FINGERPRINT_KEYS = ['sk6', 'sk6-ws', 'shadowtls', 'anytls', 'trojan', 'vless', 'vless-reality', 'hysteria2'];
const FINGERPRINTS = ['chrome', 'firefox', 'safari', 'edge', '360', 'qq', 'ios', 'android', 'random', 'randomized'];

/** Which browser's TLS greeting each protocol imitates. */
export function compactFingerprintMap(map: unknown): Record<string, string> {
  const entries = Object.entries(asRecord(map) ?? {}).flatMap(([key, value]): [string, string][] => {
    const fingerprint = trimmed(value)?.toLowerCase() ?? '';
    return FINGERPRINT_KEYS.includes(key) && FINGERPRINTS.includes(fingerprint) ? [[key, fingerprint]] : [];
  });
  return Object.fromEntries(entries);
}
