import { currentAppState } from '@/platform/app-state';
import { createPollWindow } from '@/utils/commerce/poll-window';
import { queryOrder, recoverPending, type OrderQueryResult } from '@/utils/commerce/purchase';
import { logApp } from '@/utils/logger';
import { upsert, type OrdersContext } from './state';
import { createSuccessNotice } from './success-notice';

type PollTrigger = 'resume' | 'foreground' | 'poll' | 'manual';

/** Follows one open purchase until it settles. Until it knows the order, it asks the recovery for one. */
export function createOrderWatch(context: OrdersContext) {
  const { store, clock, router, isFocused } = context;
  const successNotice = createSuccessNotice(context);
  const polls = createPollWindow(clock);
  let tracked: { orderId: number; since: number } | null = null;
  let isPolling = false;
  /** Moves whenever an answer that is on its way no longer tells what the member wants to know. */
  let generation = 0;

  function track(orderId: number) {
    if (tracked?.orderId !== orderId) tracked = { orderId, since: clock.now() };
    return tracked;
  }

  /** Sees every answer, also one that is dropped: the next poll then asks about the order that was paid. */
  function noteAnswer(answer: OrderQueryResult | null): void {
    if (!answer?.ok || !answer.success) return;
    track(answer.order.orderId);
    successNotice.keep(answer);
  }

  /** With `known`, an answer that somebody has already stands in for the query. */
  async function pollOrder(trigger: PollTrigger, known?: OrderQueryResult): Promise<void> {
    if (isPolling) return;
    isPolling = true;
    polls.cancel();
    const askedIn = generation;
    const answer = known ?? (await (tracked ? queryOrder(tracked.orderId, trigger) : recoverPending(trigger)));
    isPolling = false;
    noteAnswer(answer);

    if (askedIn === generation) follow(answer);
    else if (isFocused() && currentAppState() === 'active') await pollOrder('resume');
  }

  function follow(answer: OrderQueryResult | null): void {
    if (!answer) return store.set({ watched: null, recoveryUnsure: false });
    if (!answer.ok) return pollAgain(answer);

    const { order, terminal, success } = answer;
    upsert(store, order);
    store.set({ recoveryUnsure: false, watched: terminal ? null : { order, since: track(order.orderId).since } });
    if (!terminal) return pollAgain(answer);
    tracked = null;
    if (!success) return;
    successNotice.tell();
    router.dismissTo('/(app)/dashboard');
  }

  function pollAgain(answer: OrderQueryResult): void {
    const outcome = polls.schedule(answer, () => void pollOrder('poll'));
    if (!outcome) return;
    const errCode = outcome === 'error' && !answer.ok ? answer.code : null;
    store.set({ pollPaused: true, ...(outcome === 'error' && !tracked && { recoveryUnsure: true }) });
    logApp('info', '[PURCHASE] orders.poll.stop', { orderId: tracked?.orderId ?? null, outcome, errCode });
  }

  function resetPollWindow(): void {
    polls.restart();
    store.set({ pollPaused: false });
  }

  return {
    pollOrder,
    noteAnswer,
    tellSuccess: successNotice.tell,
    resetPollWindow,

    /** Ends the polling until somebody starts it again, and drops the answer that is on its way. */
    interrupt(): void {
      generation++;
      polls.cancel();
    },

    /** The member has chosen this order: a late answer about another must not take its place. */
    turnTo(orderId: number): void {
      if (tracked?.orderId !== orderId) generation++;
      track(orderId);
      resetPollWindow();
    },
  };
}

export type OrderWatch = ReturnType<typeof createOrderWatch>;
