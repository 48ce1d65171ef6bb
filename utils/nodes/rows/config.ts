import { HYSTERIA2_OUTBOUND_TYPE, REALITY_PROTOCOL_TYPE } from '@/settings/engine';
import { asList, asRecord, parseJson, type JsonRecord } from '@/utils/common/check';
import { isLikelyPublicIp } from '@/utils/probes/public-ip';
import { isVless, type IpListNode } from './rows';

const readConfig = (config: string): JsonRecord => asRecord(parseJson(config)) ?? {};

/** The addresses in a list, each once; anything else in it is left out. */
export function normalizeExpectedExitIps(list: unknown): string[] {
  const texts = asList(list).map((item) => (typeof item === 'string' ? item.trim() : ''));
  return [...new Set(texts.filter(isLikelyPublicIp))];
}

/** Exits that were proven for the protocols whose exit is not the node itself. */
export function expectedExitIpsFromProtocolProofs(protocols: unknown): string[] {
  const proofs = asList(protocols).flatMap((item) => {
    const { type, productionProof, expectedExitIps, egressIps } = asRecord(item) ?? {};
    if (type !== HYSTERIA2_OUTBOUND_TYPE) return [];
    return [asRecord(productionProof)?.['exitIps'], expectedExitIps, egressIps].flatMap(asList);
  });
  return normalizeExpectedExitIps(proofs);
}

export function expectedExitIpsFromConfig(node: Pick<IpListNode, 'config'> | null): string[] {
  const { expectedExitIps, egressIps, protocols } = readConfig(node?.config ?? '');
  const named = normalizeExpectedExitIps(expectedExitIps ?? egressIps);
  return [...new Set([...named, ...expectedExitIpsFromProtocolProofs(protocols)])];
}

/** The addresses under which the internet may see a tunnel to this node; none when they cannot be told. */
export function expectedExitIpsForNode(node: IpListNode | null, isMerged = false): string[] {
  if (!node || isMerged) return [];
  const own = normalizeExpectedExitIps(node.expectedExitIps ?? node.egressIps);
  if (own.length > 0) return own;
  const configured = expectedExitIpsFromConfig(node);
  return configured.length > 0 || isVless(node) ? configured : normalizeExpectedExitIps([node.ip]);
}

/** Whether the node's exit cannot be told in advance, so that no address speaks against the tunnel. */
export function softValidationSkipForNode({ config }: Pick<IpListNode, 'config'>): boolean {
  const { softValidationSkip, protocols } = readConfig(config);
  return softValidationSkip === true || asList(protocols).some((item) => asRecord(item)?.['type'] === REALITY_PROTOCOL_TYPE);
}

/** How often a connection changes its way out. */
export interface RotationPolicy {
  enabled: true;
  minMinutes: number;
  maxMinutes: number;
}

function minutesOf(value: unknown, fallback: number): number {
  const minutes = Number(value ?? fallback);
  return Number.isFinite(minutes) ? minutes : fallback;
}

export function parseRotationPolicy(config: string | null): RotationPolicy | null {
  const { connectionRotation, rotation } = readConfig(config ?? '');
  const policy = asRecord(connectionRotation ?? rotation);
  if (!policy?.['enabled']) return null;
  return {
    enabled: true,
    minMinutes: minutesOf(policy['minMinutes'] ?? policy['min_minutes'], 15),
    maxMinutes: minutesOf(policy['maxMinutes'] ?? policy['max_minutes'], 30),
  };
}

/** Whether the app tells that the node treats mainland traffic in its own way. */
export function cnTreatmentBanner(node: Pick<IpListNode, 'config'> | null): boolean {
  const { bannerDisplay, treatCn } = readConfig(node?.config ?? '');
  return typeof bannerDisplay === 'boolean' ? bannerDisplay : treatCn === true;
}
