import { SK6_DIRECT_TAG, SK6_WS_CDN_TAG } from '@/settings/engine';
import { asRecord, textOrEmpty } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { textList, trimmed } from '../profile/config-values';
import type { Random } from './sources';

/** By protocol, as `compactFingerprintMap` gives it. */
export type FingerprintMap = Readonly<Record<string, string>>;

export const ROTATED_FINGERPRINTS = ['chrome', 'firefox', 'safari', 'ios', 'random', 'randomized'] as const;
const ECH_DEFAULT_REGIONS = ['CN', 'IR'];

/** Which browser's TLS greeting a leg imitates. Most change it from build to build, so that no one greeting marks us. */
export function fingerprintFor(protocol: string, fingerprintMap: FingerprintMap, random: Random): string {
  const chosen = fingerprintMap[protocol];
  if (chosen !== undefined) return chosen;
  if (protocol === 'vless') return 'safari';
  return ROTATED_FINGERPRINTS[Math.floor(random() * ROTATED_FINGERPRINTS.length)] ?? ROTATED_FINGERPRINTS[0];
}

export const utls = (fingerprint: string) => ({ enabled: true, fingerprint });

/** The tricks against detection that a leg may use without being asked. */
const SIGNAL_SCOPES = { 'record_fragment.tls': [SK6_DIRECT_TAG, SK6_WS_CDN_TAG] };

export function isSignalAllowedForProtocol(signal: keyof typeof SIGNAL_SCOPES, protocol: string): boolean {
  const isAllowed = SIGNAL_SCOPES[signal].includes(protocol);
  if (!isAllowed) logApp('warn', '[cfg] anti-detection signal out of scope', { signal, protocol });
  return isAllowed;
}

/** Encrypted client hello: on where server names are filtered, unless the record decides otherwise for a region. */
export function buildEchOptions(value: unknown, region: unknown) {
  const ech = asRecord(value);
  if (ech?.enabled !== true) return undefined;
  const code = textOrEmpty(region).trim().toUpperCase();
  const regions = asRecord(ech.regions) ?? {};
  const wishes = [code && regions[code], regions.default, ECH_DEFAULT_REGIONS.includes(code)];
  if (!wishes.find((wish) => typeof wish === 'boolean')) return undefined;

  const [configList, queryServerName] = [trimmed(ech.configList), trimmed(ech.queryServerName)];
  if (!configList && !queryServerName) return undefined;
  return { enabled: true, config: configList && [configList], query_server_name: queryServerName };
}

export function buildEchFallbackEntry(value: unknown) {
  const record = asRecord(value);
  if (!record) return undefined;
  return {
    enabled: record.enabled !== false,
    preWarmTransportTags: [...new Set(textList(record.preWarmTransportTags))],
    disableEchOnDoubleFail: record.disableEchOnDoubleFail !== false,
  };
}
