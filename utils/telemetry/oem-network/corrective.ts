import type { Clock } from '@/utils/common/clock';
import type { OemNetInfoProbeResult } from './probe';

const CORRECTIVE_DEBOUNCE_MS = 500;

export interface CorrectiveQuestion {
  /** The type to keep unless there is a reason not to. */
  raw: string;
  probe: OemNetInfoProbeResult;
  /** Takes a connection without a type for a cellular one. */
  treatCn: boolean;
  /** The last type that held for a while; empty when there is none. */
  previousStable: string;
}

export interface CorrectiveNetworkTypeDecision {
  type: string;
  /** Whether it overrides what the phone reports. */
  applied: boolean;
  reason: string;
}

/** Decides which network type to believe when the phone contradicts itself. */
export function createCorrective(clock: Clock): (question: CorrectiveQuestion) => CorrectiveNetworkTypeDecision {
  let lastAppliedAt = 0;

  const keep = (type: string, reason: string) => ({ type, applied: false, reason });

  function takeForCellular(reason: string) {
    lastAppliedAt = clock.now();
    return { type: 'cellular', applied: true, reason };
  }

  return ({ raw, probe: { inconsistencies: kinds }, treatCn, previousStable }) => {
    if (kinds.length === 0) return keep(raw, 'consistent');
    if (clock.now() - lastAppliedAt < CORRECTIVE_DEBOUNCE_MS) return keep(raw, 'debounced');
    if (treatCn && kinds.includes('type-unknown-but-connected')) {
      return takeForCellular('east-asia-unknown-treated-cellular');
    }
    if (kinds.includes('type-wifi-but-wifi-disabled')) return takeForCellular('miui-wifi-toggled-fallback-cellular');
    const isFlapping = kinds.includes('cellular-gen-flap') || kinds.includes('type-flap-burst');
    return isFlapping && previousStable ? keep(previousStable, 'flap-hold-previous') : keep(raw, 'marker-only');
  };
}
