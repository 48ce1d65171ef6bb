import { logApp } from '@/utils/logger';
import { MemberConnectError } from '@/utils/member-connection/connect';
import type { DashboardContext } from '../context';

/** The service loses track of a member for moments; only so many losses in a row count. */
const LOSSES_THAT_COUNT = 3;
const RETRY_MS = 30_000;
const API_STAGES: Record<string, string> = { CATALOGUE_NODES: 'nodes', CATALOGUE_TICKET_CONFIG: 'ticket_config' };

/** What becomes of the shown nodes when the service knows of no profile of the member. */
export function missingProfileOf({ store, held, clock, actions }: DashboardContext) {
  const cleared = 'reason=profile_not_found';
  const facts = () => ({ reason: 'profile_not_found', prev_count: store.get().memberNodes.length });

  function scheduleRetry(): boolean {
    if (held.pnfRetryTimer !== null) return false;
    held.pnfRetryTimer = clock.setTimer(() => {
      held.pnfRetryTimer = null;
      logApp('info', '[VPN594] pnf_retry_fired', { count: held.pnfStreak });
      void actions.loadNodeList({ fresh: true });
    }, RETRY_MS);
    return true;
  }

  return {
    note(error: unknown): void {
      const stage = error instanceof MemberConnectError ? error.stage : undefined;
      const apiStage = API_STAGES[stage ?? ''] ?? 'unknown';
      const isConnected = store.get().isVpnConnected;
      const count = ++held.pnfStreak;
      const streak = { api_stage: apiStage, count, vpn_connected: isConnected };
      if (count < LOSSES_THAT_COUNT) {
        const message = `[VPN594] nodes_clear_pending count=${count} api_stage=${apiStage}`;
        return logApp('warn', message, { ...streak, retry_scheduled: scheduleRetry() });
      }
      const more = { code: 'MEMBER_SERVICE_PROFILE_NOT_FOUND', ...streak };
      if (!isConnected) {
        logApp('warn', `[VPN594] nodes_cleared ${cleared}`, { ...facts(), ...more, stage: 'immediate' });
        held.memberNodesClearDeferred = false;
        return store.set({ memberNodes: [] });
      }
      if (held.memberNodesClearDeferred) return;
      held.memberNodesClearDeferred = true;
      logApp('warn', `[VPN594] nodes_clear_deferred ${cleared}`, { ...facts(), ...more, stage: 'deferred_connected' });
    },

    cancelClear(nodeCount: number): void {
      if (!held.memberNodesClearDeferred) return;
      held.memberNodesClearDeferred = false;
      const data = { reason: 'refetch_ok', stage: 'deferred_cancelled', node_count: nodeCount };
      logApp('info', '[VPN594] nodes_clear_cancelled reason=refetch_ok', data);
    },

    /** Once the tunnel is down, the nodes that only it kept on the screen go. */
    applyClear(closeReason: string): void {
      if (!held.memberNodesClearDeferred) return;
      held.memberNodesClearDeferred = false;
      const more = { stage: 'cleared_after_disconnect', close_reason: closeReason };
      logApp('warn', `[VPN594] nodes_cleared ${cleared}`, { ...facts(), ...more });
      store.set({ memberNodes: [], hasError: false });
    },

    resetStreak(reason: string): void {
      const isCancelled = reason !== 'catalogue_ok' && held.memberNodesClearDeferred;
      if (isCancelled) held.memberNodesClearDeferred = false;
      const hadTimer = held.pnfRetryTimer !== null;
      if (held.pnfRetryTimer !== null) clock.clearTimer(held.pnfRetryTimer);
      held.pnfRetryTimer = null;
      const previous = held.pnfStreak;
      held.pnfStreak = 0;
      if (previous === 0 && !hadTimer && !isCancelled) return;
      const data = { reason, prev_count: previous, timer_cleared: hadTimer, pending_cancelled: isCancelled };
      logApp('info', `[VPN594] pnf_streak_reset reason=${reason}`, data);
    },
  };
}
