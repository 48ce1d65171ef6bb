import { stopAll, type Stop } from '@/utils/common/timers';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../context';
import { createRefreshGuard } from './guard';
import { createRefresh } from './refresh';
import { createRenewal } from './renewal';
import { serveReticketRequests } from './reticket';

/** Gives the running tunnel a new ticket: before the old one ends, and whenever somebody finds that it needs one. */
export const ticketStory = (context: DashboardContext) => {
  const { store, events, actions } = context;
  const renewal = createRenewal(context);
  const guard = createRefreshGuard(context, renewal);
  const performMemberTicketRefresh = createRefresh(context, guard, renewal);

  function listenToEngine(): void {
    vedo().setMemberStaleTicketHandler(() => void performMemberTicketRefresh('invalid'));
    vedo().setMemberGeFallthroughHandler(async () => {
      const { code } = await performMemberTicketRefresh('ge_fallthrough', { bypassThrottle: true });
      return code === 'ok';
    });
  }

  function leaveEngine(): void {
    vedo().setMemberStaleTicketHandler(null);
    vedo().setMemberGeFallthroughHandler(null);
  }

  /** Whatever held the last refresh up may be over, and the tunnel may carry nothing till the next. */
  function catchUp(): void {
    guard.startOver();
    if (renewal.isDue() && !actions.recover.followOwedChange()) void performMemberTicketRefresh('renewal');
  }

  function catchUpWhenOnline(isOnline: boolean): void {
    if (!isOnline) return;
    // Without a network none could go through.
    guard.resetRefreshBudget();
    catchUp();
  }

  const start = (): Stop =>
    stopAll(
      renewal.start(),
      store.watch(({ isOnline }) => isOnline, catchUpWhenOnline),
      events.on('appState', ({ state }) => state === 'active' && catchUp()),
      serveReticketRequests(context),
      events.on('opened', ({ road }) => {
        listenToEngine();
        // A refresh keeps its distance from the next one itself.
        if (road !== 'ticket_refresh') guard.startOver();
      }),
      events.on('adopted', listenToEngine),
      events.on('closed', () => {
        leaveEngine();
        guard.resetRefreshBudget();
      }),
      leaveEngine,
    );

  return {
    performMemberTicketRefresh,
    memberTicketExpiresAt: renewal.expiresAt,
    refreshAttempts: guard.attempts,
    startOver: guard.startOver,
    resetRefreshBudget: guard.resetRefreshBudget,
    noteReconnectUnanswered: guard.noteReconnectUnanswered,
    start,
  };
};
