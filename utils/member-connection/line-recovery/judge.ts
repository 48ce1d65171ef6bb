export const MEMBER_LINE_RECOVERY_WINDOW_MS = 60_000;
export const MEMBER_LINE_RECOVERY_QUIET_WINDOWS = 2;
/** A leg that answered sooner after a denial may have been tested before it. */
export const MEMBER_LINE_RECOVERY_EVIDENCE_GAP_MS = 30_000;

export interface MemberLineRecoveryJudgement {
  recovered: boolean;
  quietEnough: boolean;
  quietMs: number;
  /** From the last denial to the last evidence; -1 when none came after it. */
  evidenceGapMs: number;
}

interface Times {
  nowMs: number;
  lastDeniedAtMs: number;
  /** 0 when there is none. */
  lastUsableEvidenceAtMs: number;
}

/** Silence alone proves nothing, since an idle tunnel is not denied either: a leg must have answered too. */
export function judgeMemberLineRecovery(times: Times): MemberLineRecoveryJudgement {
  const { nowMs, lastDeniedAtMs, lastUsableEvidenceAtMs } = times;
  const quietMs = Math.max(0, nowMs - lastDeniedAtMs);
  const hasEvidence = lastUsableEvidenceAtMs > Math.max(0, lastDeniedAtMs);
  const evidenceGapMs = hasEvidence ? lastUsableEvidenceAtMs - lastDeniedAtMs : -1;
  const quietEnough = quietMs >= MEMBER_LINE_RECOVERY_WINDOW_MS * MEMBER_LINE_RECOVERY_QUIET_WINDOWS;
  const recovered = quietEnough && evidenceGapMs >= MEMBER_LINE_RECOVERY_EVIDENCE_GAP_MS;
  return { recovered, quietEnough, quietMs, evidenceGapMs };
}
