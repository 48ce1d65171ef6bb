import { createTimerSlot } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { MemberConnectError } from '@/utils/member-connection/connect';
import type { DashboardContext } from '../context';

/** The service loses track of a member for moments; only so many losses in a row count. */
const LOSSES_THAT_COUNT = 3;
const RETRY_MS = 30_000;
const API_STAGES: Record<string, string> = { CATALOGUE_NODES: 'nodes', CATALOGUE_TICKET_CONFIG: 'ticket_config' };

/** What becomes of the shown nodes when the service knows of no profile of the member. */
export function missingProfileOf({ store, clock, actions }: DashboardContext) {
  /** Loads in a row that found no service profile of the member. */
  let pnfStreak = 0;
  const pnfRetryTimer = createTimerSlot(clock);
  /** The nodes go once the tunnel is down. */
  let memberNodesClearDeferred = false;
  const cleared = 'reason=profile_not_found';
  const facts = () => ({ reason: 'profile_not_found', prev_count: store.get().memberNodes.length });

  function scheduleRetry(): boolean {
    if (pnfRetryTimer.isSet()) return false;
    pnfRetryTimer.set(RETRY_MS, () => {
      logApp('info', '[VPN594] pnf_retry_fired', { count: pnfStreak });
      void actions.nodes.loadNodeList({ fresh: true });
    });
    return true;
  }

  return {
    note(error: unknown): void {
      const stage = error instanceof MemberConnectError ? error.stage : undefined;
      const apiStage = API_STAGES[stage ?? ''] ?? 'unknown';
      const isConnected = store.get().isVpnConnected;
      const count = ++pnfStreak;
      const streak = { api_stage: apiStage, count, vpn_connected: isConnected };
      if (count < LOSSES_THAT_COUNT) {
        const message = `[VPN594] nodes_clear_pending count=${count} api_stage=${apiStage}`;
        return logApp('warn', message, { ...streak, retry_scheduled: scheduleRetry() });
      }
      const more = { code: 'MEMBER_SERVICE_PROFILE_NOT_FOUND', ...streak };
      if (!isConnected) {
        logApp('warn', `[VPN594] nodes_cleared ${cleared}`, { ...facts(), ...more, stage: 'immediate' });
        memberNodesClearDeferred = false;
        return store.set({ memberNodes: [] });
      }
      if (memberNodesClearDeferred) return;
      memberNodesClearDeferred = true;
      logApp('warn', `[VPN594] nodes_clear_deferred ${cleared}`, { ...facts(), ...more, stage: 'deferred_connected' });
    },

    cancelClear(nodeCount: number): void {
      if (!memberNodesClearDeferred) return;
      memberNodesClearDeferred = false;
      const data = { reason: 'refetch_ok', stage: 'deferred_cancelled', node_count: nodeCount };
      logApp('info', '[VPN594] nodes_clear_cancelled reason=refetch_ok', data);
    },

    /** Once the tunnel is down, the nodes that only it kept on the screen go. */
    applyDeferredMemberNodesClear(closeReason: string): void {
      if (!memberNodesClearDeferred) return;
      memberNodesClearDeferred = false;
      const more = { stage: 'cleared_after_disconnect', close_reason: closeReason };
      logApp('warn', `[VPN594] nodes_cleared ${cleared}`, { ...facts(), ...more });
      store.set({ memberNodes: [], hasError: false });
    },

    resetPnfStreak(reason: string): void {
      const isCancelled = reason !== 'catalogue_ok' && memberNodesClearDeferred;
      if (isCancelled) memberNodesClearDeferred = false;
      const hadTimer = pnfRetryTimer.isSet();
      pnfRetryTimer.clear();
      const previous = pnfStreak;
      pnfStreak = 0;
      if (previous === 0 && !hadTimer && !isCancelled) return;
      const data = { reason, prev_count: previous, timer_cleared: hadTimer, pending_cancelled: isCancelled };
      logApp('info', `[VPN594] pnf_streak_reset reason=${reason}`, data);
    },
  };
}
