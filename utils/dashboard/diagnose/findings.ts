import type { Clock } from '@/utils/common/clock';
import { createTimerSlot } from '@/utils/common/timers';

type BannerPhase = 'auto_switching' | 'still_broken_after_retry' | 'cooldown';

/** What is known of content that does not get through this connection. No page shows it. */
export function createFindings(clock: Clock) {
  const findings = {
    diagnosticBanner: null as { kind: 'youtube_broken'; phase: BannerPhase; postErrorKind?: string } | null,
    /** Automatic switches of the protocol that took effect. */
    autoSwitchFiredCount: 0,
    /** Stretches of 15 s in which content failed. */
    escalationEmitCount: 0,
    autoSwitchNoApplyTimer: createTimerSlot(clock),

    noteBroken(phase: BannerPhase, postErrorKind: string | undefined): void {
      findings.diagnosticBanner = { kind: 'youtube_broken', phase, postErrorKind };
    },

    clear(): void {
      findings.diagnosticBanner = null;
      findings.autoSwitchFiredCount = 0;
      findings.escalationEmitCount = 0;
    },
  };
  return findings;
}

export type Findings = ReturnType<typeof createFindings>;
