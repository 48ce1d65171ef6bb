import { logApp } from '@/utils/logger';
import { withSubmitLock } from './lock';
import { memberTag, type MemberTag } from './member';
import type { PaymentOrder } from './order';
import { queryOutcome, type OrderQueryResult } from './query';
import { recoverPendingOnce } from './recover';

export type ColdRecoverResult = { action: 'none' } | { action: 'toast'; order: PaymentOrder } | { action: 'orders' };

interface Run {
  tag: MemberTag;
  result: Promise<OrderQueryResult | null>;
  /** A screen waits for the result and will show it, so the app's start must not. */
  page: boolean;
}

let running: Run | null = null;

function startRun(trigger: string, tag: MemberTag): Run {
  const result = withSubmitLock(tag, 'recover', () => recoverPendingOnce(trigger, tag)).finally(() => {
    if (running?.result === result) running = null;
  });
  running = { tag, result, page: false };
  return running;
}

async function recoverShared(trigger: string): Promise<{ q: OrderQueryResult | null; page: boolean }> {
  const tag = await memberTag();
  const joined = running?.tag === tag ? running : null;
  if (joined) logApp('info', '[PURCHASE] pending.recover', { trigger, outcome: 'join' });
  const run = joined ?? startRun(trigger, tag);
  if (trigger !== 'cold') run.page = true;
  const q = await run.result;
  return { q, page: run.page };
}

/** How the purchase stands that the member left open; null when there is none. */
export async function recoverPending(trigger = 'resume'): Promise<OrderQueryResult | null> {
  return (await recoverShared(trigger)).q;
}

/** What the app should do at its start about a purchase that was left open. */
export async function coldRecover(): Promise<ColdRecoverResult> {
  const { q, page } = await recoverShared('cold');
  logApp(q?.ok === false ? 'warn' : 'info', '[PURCHASE] cold.recover', {
    outcome: page ? 'shared' : q ? queryOutcome(q) : 'none',
    orderId: q?.ok ? q.order.orderId : null,
    errCode: q?.ok === false ? q.code : null,
  });
  if (page || !q?.ok) return { action: 'none' };
  if (q.success) return { action: 'toast', order: q.order };
  return { action: q.terminal ? 'none' : 'orders' };
}
