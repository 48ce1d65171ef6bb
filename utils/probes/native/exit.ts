import { asText } from '@/utils/common/check';
import { deriveExitIpClassFromIp } from '@/utils/probe-flight-registry';
import { getExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { vedo, type TunnelEngine } from '@/utils/tunnel/engine';

/** The tunnel's way out, as every marker of the content probe names it. */
export interface ExitAxis {
  exitIp: string;
  exitIpClass: string;
  egressLeg: string;
}

const UNKNOWN = 'unknown';

/** The first hit wins. */
const LEGS: readonly (readonly [tag: RegExp, leg: string])[] = [
  [/^reality-ge/, 'reality-ge'],
  [/^trojan-ge/, 'trojan-ge'],
  [/^hy2-ge/, 'hy2-ge'],
  [/^vless-fb(-.*)?-ge$/, 'vless-fb-ge'],
  [/^vless-fb(-|$)/, 'vless-fb'],
  [/^sk6-ws(-cdn)?$/, 'sk6-ws-cdn'],
];
const PLAIN_LEGS = new Set(['sk6-direct', 'sk6-anytls', 'vless-reality', 'trojan', 'hysteria2', 'amneziawg']);

export function normalizeSelectedSubOutboundToChosenLegTag(raw: string | null | undefined): string {
  if (!raw) return UNKNOWN;
  if (PLAIN_LEGS.has(raw)) return raw;
  return LEGS.find(([tag]) => tag.test(raw))?.[1] ?? UNKNOWN;
}

export function deriveExitIpClassFromLeg(leg: string | null | undefined): string {
  const tag = (leg ?? '').toLowerCase();
  if (tag === '' || tag === UNKNOWN) return UNKNOWN;
  if (tag.includes('as61112') || tag.includes('clean')) return 'as61112_clean';
  return tag.startsWith('vless-fb') ? 'cf_edge' : 'as16509_datacenter';
}

/** The leg tells best; failing that, the address. */
export function deriveExitIpClass(leg: string | undefined, ip: string | undefined): string {
  const ofLeg = deriveExitIpClassFromLeg(leg);
  return ofLeg === UNKNOWN ? deriveExitIpClassFromIp(ip) : ofLeg;
}

function askEngine(read: (engine: TunnelEngine) => string | null): string | null {
  try {
    return read(vedo());
  } catch {
    return null; // An engine that is not joined yet has chosen nothing.
  }
}

const selectedTag = () => askEngine((engine) => engine.getSelectedSubOutboundRaw());

/** The leg that carries traffic now. Until the pool has chosen, the last dial towards Google tells. */
export function getCurrentChosenLegTag(): string {
  const selected = normalizeSelectedSubOutboundToChosenLegTag(selectedTag());
  if (selected !== UNKNOWN) return selected;
  return normalizeSelectedSubOutboundToChosenLegTag(askEngine((engine) => engine.getMostRecentGeDialLeg()));
}

/** A guess that needs no wait: the engine has chosen a leg and has not been closed since. */
export const isVpnLikelyAliveSync = (): boolean => asText(selectedTag()) !== null;

export function readExitAxis(): ExitAxis {
  const { exitIp = UNKNOWN, leg = UNKNOWN } = getExitSnapshot() ?? {};
  return { exitIp, exitIpClass: deriveExitIpClass(leg, exitIp), egressLeg: leg };
}
