import { DIAGNOSTIC_PROTOCOL_IDS } from '@/settings/engine';
import { asList, asRecord, isRecord, parseJson, type JsonRecord } from '@/utils/common/check';
import { vedo, type DiagnosticProtocolId } from '@/utils/tunnel/engine';

const { sk6Direct, vlessReality, trojan, hysteria2, vlessFb } = DIAGNOSTIC_PROTOCOL_IDS;

interface Availability {
  /** Null when the configuration does not tell. */
  protocols: DiagnosticProtocolId[] | null;
  /** The form in which the configuration came. */
  shape: string;
}

function resolveAvailableProtocolsFromEnvelope({ mode, nodeType, workers, vw, ps }: JsonRecord): DiagnosticProtocolId[] {
  const fallbackWith = (list: readonly unknown[]) => (list.length > 0 ? [vlessFb] : []);
  if (mode === 'vlessPool' || nodeType === 'vless') return fallbackWith([...asList(workers), ...asList(vw)]);

  const legs = asList(ps).flatMap((leg) => [vlessReality, trojan, hysteria2].filter((id) => id === asRecord(leg)?.type));
  return [...new Set([sk6Direct, ...legs, ...fallbackWith(asList(vw))])];
}

/** The protocols that a node offers, from its profile: parsed, as a text, or as a request to the native builder. */
export function resolveAvailableProtocols(base: unknown): Availability {
  if (isRecord(base)) return { protocols: vedo().listAvailableDiagnosticProtocols(base), shape: 'parsed-config' };
  if (typeof base !== 'string') return { protocols: null, shape: 'non-string-non-object' };

  const parsed = parseJson(base);
  if (!isRecord(parsed)) return { protocols: null, shape: parsed === null ? 'unparseable-string' : 'unknown-string' };
  const kind = typeof parsed.kind === 'string' ? parsed.kind : null;
  if (kind === null && Array.isArray(parsed.outbounds)) {
    return { protocols: vedo().listAvailableDiagnosticProtocols(parsed), shape: 'built-config' };
  }
  return { protocols: resolveAvailableProtocolsFromEnvelope(parsed), shape: kind ?? 'unknown-string' };
}
