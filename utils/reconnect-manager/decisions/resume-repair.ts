import type { TunnelRepairOutcome } from '@/utils/tunnel/engine';

/** From light to heavy: a native repair, new URL tests, a heavier native repair, a reconnect. */
type ResumeRepairLevel = 'none' | 'L0' | 'L1' | 'L2' | 'L3';

export interface ResumeRepairInput {
  native: {
    engineStatus: string | null;
    /** Null when no sample was taken. */
    sampleAgeMs: number | null;
    /** Null when the native service gave no direct answer. */
    isRunning: boolean | null;
  };
  probe: 'healthy' | 'failed' | 'inconclusive';
  ticketExpired: boolean;
}

export interface ResumeRepairDecision {
  level: ResumeRepairLevel;
  reason: string;
  /** Renew the ticket and reload the profile before repairing. */
  refreshTicketFirst: boolean;
}

interface FailedRepair {
  current: ResumeRepairLevel;
  outcome: Exclude<TunnelRepairOutcome, 'ok'>;
  l2Enabled: boolean;
}

/** The oldest native sample that still counts as the truth about the engine. */
const RESUME_NATIVE_TRUTH_MAX_AGE_MS = 60_000;
const TRANSPORT_ALIVE = ['started', 'connected', 'connecting', 'reasserting'];
const ENGINE_TERMINAL = ['closed', 'disconnected', 'disconnecting', 'invalid', 'notinitialized', 'stopped'];

const decision = (level: ResumeRepairLevel, reason: string, refreshTicketFirst = false): ResumeRepairDecision => ({
  level,
  reason,
  refreshTicketFirst,
});

/** How hard to repair a tunnel when the app comes back to the foreground. */
export function decideResumeRepair(input: ResumeRepairInput): ResumeRepairDecision {
  const { native, probe, ticketExpired } = input;
  const status = (native.engineStatus ?? '').trim().toLowerCase();
  const isSampleStale = (native.sampleAgeMs ?? 0) > RESUME_NATIVE_TRUTH_MAX_AGE_MS;
  if (ENGINE_TERMINAL.includes(status) && native.isRunning !== true) {
    if (isSampleStale) return decision('L0', 'engine_terminal_stale_probe_masked', ticketExpired);
    return decision('L3', 'provider_and_engine_terminal', ticketExpired);
  }
  if (probe === 'healthy') {
    return decision('none', isSampleStale ? 'data_plane_healthy_native_sample_stale' : 'data_plane_healthy');
  }
  if (ticketExpired) return decision('L0', 'ticket_expired_refresh_before_keep_tun_repair', true);
  const isAlive = TRANSPORT_ALIVE.includes(status) || native.isRunning === true;
  return decision('L0', isAlive ? `transport_alive_probe_${probe}` : `native_truth_unknown_probe_${probe}`);
}

/** What to try after a repair that did not help. */
export function escalateResumeRepair({ current, outcome, l2Enabled }: FailedRepair): ResumeRepairDecision {
  if (current === 'L0') return decision('L1', `l0_${outcome}`);
  if (current !== 'L1') return decision('L3', `l2_${outcome}`);
  return l2Enabled ? decision('L2', `l1_${outcome}`) : decision('L3', `l1_${outcome}_l2_feature_disabled`);
}
