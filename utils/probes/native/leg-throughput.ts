import { asFiniteNumber } from '@/utils/common/check';
import { fireMarker } from '@/utils/fire-marker';

const COLLAPSED_KBPS = 100;
const MATCH_KBPS = 500;
const DEFAULT_WINDOW_MS = 10_000;

interface LegThroughputs {
  probeLegTag: string;
  productionLegTag: string;
  probeKbps?: number | undefined;
  productionKbps?: number | undefined;
  windowMs?: number | undefined;
  perNodeId?: number | undefined;
}

function attributionOf(probe: number, production: number): string {
  if (probe < COLLAPSED_KBPS && production < COLLAPSED_KBPS) return 'both_collapsed';
  if (production - probe < -MATCH_KBPS) return 'production_throttled';
  return production - probe > MATCH_KBPS ? 'probe_throttled' : 'both_match';
}

/** Sets the probe's rate against that of the member's own traffic, when both are known. */
export function emitAxisDLegThroughputDelta(legs: LegThroughputs): void {
  const [probe, production] = [asFiniteNumber(legs.probeKbps), asFiniteNumber(legs.productionKbps)];
  if (probe === null || production === null) return;
  fireMarker('sprint31-leg-throughput-delta', {
    probe_leg_tag: legs.probeLegTag,
    production_leg_tag: legs.productionLegTag,
    probe_kbps: probe,
    production_kbps: production,
    delta_kbps: production - probe,
    attribution: attributionOf(probe, production),
    window_ms: legs.windowMs ?? DEFAULT_WINDOW_MS,
    per_node_id: legs.perNodeId,
  });
}
