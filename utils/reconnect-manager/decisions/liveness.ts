/*
 * Scores from two signs whether a tunnel still works: the native service's last report and the
 * count of alive URL-test outbounds. Each sign gives one point, so 2 is alive, 1 indeterminate and
 * 0 broken. The evaluation itself has no side effects; a wrapper around it also sends the result
 * as a marker. The form factor changes only the reported window, not the verdict.
 */
import { appInfo } from '@/platform/app-info';
import { fireMarker } from '@/utils/fire-marker';

type FormFactor = 'foldable' | 'default';

export interface TunnelLivenessInput {
  /** The native service's last sign of life. */
  native: { isConnected: boolean; tunMtu: number; ageMs: number } | null;
  urltestAliveOutboundCount: number;
  formFactor?: FormFactor;
  /**
   * Zero, a negative number or NaN falls back to 30 s, as leaving it out does.
   */
  snapshotFreshnessMs?: number;
}

export interface TunnelLivenessResult {
  verdict: 'alive' | 'indeterminate' | 'broken';
  score: number;
  reasons: string[];
  tunPackets: 0 | 1;
  urltestAlive: 0 | 1;
  /** Only reported: it does not enter the score. */
  tunUpWindowMs: number;
}

const TUNNEL_LIVENESS_SNAPSHOT_FRESHNESS_MS = 30_000;
const TUNNEL_LIVENESS_TUN_UP_WINDOW_DEFAULT_MS = 3_000;
const TUNNEL_LIVENESS_TUN_UP_WINDOW_FOLDABLE_MS = 6_000;
const FOLDING = /fold|flip/i;

/** What speaks against the native sign of life; nothing when it holds. */
function doubtsAbout({ native, snapshotFreshnessMs = 0 }: TunnelLivenessInput): string[] {
  if (!native) return ['native_snapshot_missing'];
  const limitMs = snapshotFreshnessMs > 0 ? snapshotFreshnessMs : TUNNEL_LIVENESS_SNAPSHOT_FRESHNESS_MS;
  const doubts: string[] = [];
  // Written as a negated range so that NaN and a negative age count as stale too. With the default
  // limit an age of 30,000 ms still holds and 30,001 does not. Doubts add up, so one snapshot can
  // give three reasons.
  if (!(native.ageMs >= 0 && native.ageMs <= limitMs)) doubts.push('native_snapshot_stale');
  if (!native.isConnected) doubts.push('native_not_connected');
  if (!(native.tunMtu > 0)) doubts.push('native_tunmtu_zero');
  return doubts;
}

/** Whether a tunnel that failed its probes is alive all the same, so that a reconnect would only do harm. */
export function evaluateTunnelLiveness(input: TunnelLivenessInput): TunnelLivenessResult {
  const { urltestAliveOutboundCount: aliveCount, formFactor } = input;
  const doubts = doubtsAbout(input);
  const tunPackets = doubts.length === 0 ? 1 : 0;
  const urltestAlive = Number.isFinite(aliveCount) && aliveCount >= 1 ? 1 : 0;
  const score = tunPackets + urltestAlive;
  const isFoldable = formFactor === 'foldable';
  return {
    verdict: score === 2 ? 'alive' : score === 1 ? 'indeterminate' : 'broken',
    score,
    reasons: [
      ...(tunPackets ? ['native_heartbeat_fresh'] : doubts),
      urltestAlive ? 'urltest_alive_pool' : 'urltest_no_alive_outbound',
    ],
    tunPackets,
    urltestAlive,
    tunUpWindowMs: isFoldable ? TUNNEL_LIVENESS_TUN_UP_WINDOW_FOLDABLE_MS : TUNNEL_LIVENESS_TUN_UP_WINDOW_DEFAULT_MS,
  };
}

export function evaluateTunnelLivenessAndFire(input: TunnelLivenessInput): TunnelLivenessResult {
  const result = evaluateTunnelLiveness(input);
  const formFactor = input.formFactor ?? 'default';
  fireMarker('tunnel-liveness-score-fired', { ...result, formFactor, reasons: result.reasons.join('|') });
  return result;
}

/**
 * The device model is asked only when the hint does not match.
 */
export const detectFormFactor = (hint = ''): FormFactor =>
  FOLDING.test(hint) || FOLDING.test(appInfo.deviceModel() ?? '') ? 'foldable' : 'default';
