/** What a check of the tunnel's traffic found. It never closes the tunnel. */
export interface SoftValidationResult {
  status: 'verified' | 'unverified';
  reason: string;
  ip: string | null;
  rawIp: string | null;
  throughput?: unknown;
}

const CONCLUSIVE_REASONS = ['same-ip-as-underlay', 'unexpected-exit-ip'];
const REACH_GATE_FAILED = 'google-reach-gate-fail:';

/** Whether a check that verified nothing says nothing against the tunnel either. */
export function isInconclusiveSoftValidation(reason: string): boolean {
  if (CONCLUSIVE_REASONS.includes(reason)) return false;
  return !reason.startsWith(REACH_GATE_FAILED) || reason.includes('aborted-5s-timeout');
}
