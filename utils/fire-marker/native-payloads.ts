import { asText, type JsonRecord } from '@/utils/common/check';
import { resetA1EscapeSessionMax } from './escape';

export interface A1DomainResolverSnapshot {
  ruleEmitted: true;
  dohServerIp: string;
  ruleRouting: string;
}

export interface GoogleEgressPoolBuildSnapshot {
  totalLeaves: number;
  workerCount: number;
  protocolsAvailable: string[];
  platform: 'android' | 'ios' | 'unknown';
  observedAtMs: number;
}

let resolver: JsonRecord | null = null;
let poolBuild: { payload: JsonRecord; observedAtMs: number } | null = null;

/** Keeps what two native markers say of the profile in use; other code reads it as snapshots. */
export function keepNativePayload(tag: string, payload: JsonRecord): void {
  if (tag === 'sprint29-a1-domain-resolver') resolver = payload;
  if (tag === 'sprint28-w4-materializer-built-android' || tag === 'sprint28-w4-materializer-built-ios') {
    poolBuild = { payload, observedAtMs: Date.now() };
  }
}

export function getLastA1DomainResolverSnapshot(): A1DomainResolverSnapshot | null {
  if (!resolver) return null;
  return {
    ruleEmitted: true,
    dohServerIp: asText(resolver['doh_server']) ?? 'cache_miss',
    ruleRouting: asText(resolver['rule_routing']) ?? 'cache_miss',
  };
}

/** Payloads that came through engine log lines hold numbers as texts. */
function wholeNumber(value: unknown): number {
  const number = typeof value === 'string' || typeof value === 'number' ? Math.floor(Number(value)) : 0;
  return Number.isFinite(number) && number >= 0 ? number : 0;
}

export function getLastGoogleEgressPoolBuildSnapshot(): GoogleEgressPoolBuildSnapshot | null {
  if (!poolBuild) return null;
  const { payload, observedAtMs } = poolBuild;
  const total = (...fields: string[]) => fields.reduce((sum, field) => sum + wholeNumber(payload[field]), 0);
  const workerCount = total('kind_vless_fb_ge_count');
  const protocols = {
    reality: total('kind_reality_ge_count', 'a9_reality_ge_count'),
    trojan: total('kind_trojan_ge_count', 'a9_trojan_ge_count'),
    hysteria2: total('kind_hy2_ge_count', 'a9_hy2_ge_count'),
    'vless-fb': workerCount,
  };
  const platform = payload['platform'];
  return {
    totalLeaves: total('total_leaves'),
    workerCount,
    protocolsAvailable: Object.entries(protocols).flatMap(([name, count]) => (count > 0 ? [name] : [])),
    platform: platform === 'android' || platform === 'ios' ? platform : 'unknown',
    observedAtMs,
  };
}

/** Forgets what was learned of the profile; the engine session calls it when it closes. */
export function resetA1DomainResolverCache(): void {
  resolver = null;
  poolBuild = null;
  resetA1EscapeSessionMax();
}
