import { asFiniteNumber } from '@/utils/common/check';
import type { Clock } from '@/utils/common/clock';
import { guarded } from '@/utils/common/guarded';
import { createTimerSlot } from '@/utils/common/timers';
import { judgeMemberLineRecovery, type MemberLineRecoveryJudgement } from './judge';

export const MEMBER_LINE_RECOVERY_CHECK_EVERY_MS = 15_000;
/** For the owner's markers about denials that it does not show. */
export const MEMBER_LINE_SUPPRESSED_MARKER_EVERY_MS = 60_000;

export interface MemberLineRecoveryWatchOptions {
  clock: Clock;
  /** When a leg last answered; 0 for never. */
  lastUsableEvidenceAtMs(): number;
  /** A no is asked again with the next check. */
  canClear(): boolean;
  /** The watch has disarmed itself by then. */
  onRecovered(judgement: MemberLineRecoveryJudgement): void;
  /** At most once for each `start`. */
  onQuietWithoutEvidence?(judgement: MemberLineRecoveryJudgement): void;
}

/** Tells when a line that is shown as unavailable has recovered. */
export function createMemberLineRecoveryWatch(options: MemberLineRecoveryWatchOptions) {
  const { clock } = options;
  /** Set for as long as the watch is armed. */
  const nextCheck = createTimerSlot(clock);
  let lastDeniedAtMs = 0;
  let hasToldOfQuiet = false;

  const scheduleCheck = (): void => nextCheck.set(MEMBER_LINE_RECOVERY_CHECK_EVERY_MS, check);

  function check(): void {
    // First, so that a callback which cancels or restarts the watch has the last word.
    scheduleCheck();
    const lastUsableEvidenceAtMs = asFiniteNumber(guarded(options.lastUsableEvidenceAtMs)) ?? 0;
    const judgement = judgeMemberLineRecovery({ nowMs: clock.now(), lastDeniedAtMs, lastUsableEvidenceAtMs });
    if (judgement.recovered) {
      if (guarded(options.canClear) !== true) return;
      nextCheck.clear();
      options.onRecovered(judgement);
    } else if (judgement.quietEnough && !hasToldOfQuiet) {
      hasToldOfQuiet = true;
      guarded(() => options.onQuietWithoutEvidence?.(judgement));
    }
  }

  return {
    cancel: nextCheck.clear,

    start(deniedAtMs: number): void {
      lastDeniedAtMs = deniedAtMs;
      hasToldOfQuiet = false;
      scheduleCheck();
    },

    noteDenied(): void {
      if (nextCheck.isSet()) lastDeniedAtMs = clock.now();
    },

    isArmed: nextCheck.isSet,
  };
}

export type MemberLineRecoveryWatch = ReturnType<typeof createMemberLineRecoveryWatch>;
