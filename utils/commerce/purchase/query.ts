import { systemClock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import {
  failedResult,
  getMySubscription,
  getPaymentOrder,
  markMemberEntitlementChanged,
  type MemberApiResult,
} from '@/utils/member-api';
import { requestMemberReticket } from '@/utils/member-connection/reticket';
import { purchaseErrorCode } from '@/utils/plans/purchase-error-code';
import { readSubscription } from '@/utils/plans/subscription';
import { ACCOUNT_CHANGED } from './codes';
import { guardedCall, memberTag, type MemberTag } from './member';
import { orderIn, type PaymentOrder } from './order';
import { canContinuePayment, isPaidAndApplied, isPurchaseSuccess, isQuotaReset, isTerminal } from './order-rules';
import { clearPending } from './pending';
import { isUnknownToService, throttledFor } from './replies';
import { clearTracked } from './tracked';

export interface QueryFailure {
  ok: false;
  code: string;
  retryAfterSec?: number;
  /** The service says that it does not know the order. */
  isUnknown?: true;
}

export interface OrderAnswer {
  ok: true;
  order: PaymentOrder;
  /** The version of the member's subscription, when it was needed and could be read. */
  memberVer: number | null;
  fetchedAtMs: number;
  success: boolean;
  /** Nothing more will come of it; also after a success. */
  terminal: boolean;
}

export type OrderQueryResult = OrderAnswer | QueryFailure;

/** A busy or failing service goes by its status, whatever word it adds: that decides whether to ask again. */
export function queryFailure(res: MemberApiResult): QueryFailure {
  const { httpStatus } = res;
  const code = httpStatus >= 500 || httpStatus === 429 ? `HTTP_${httpStatus}` : (purchaseErrorCode(res) ?? 'UNKNOWN');
  const retryAfterSec = throttledFor(res);
  return {
    ok: false,
    code,
    ...(retryAfterSec !== null && { retryAfterSec }),
    ...(isUnknownToService(res) && { isUnknown: true }),
  };
}

/** For the log. */
export function queryOutcome(result: OrderQueryResult): 'error' | 'success' | 'terminal' | 'pending' {
  if (!result.ok) return 'error';
  if (result.success) return 'success';
  return result.terminal ? 'terminal' : 'pending';
}

function giveUp(res: MemberApiResult, orderId: number, trigger: string): QueryFailure {
  const facts = { httpStatus: res.httpStatus, errCode: purchaseErrorCode(res), retryAfter: throttledFor(res) };
  logApp('warn', '[PURCHASE] order.query', { trigger, orderId, outcome: 'error', ...facts });
  return queryFailure(res);
}

async function memberVersionFor(order: PaymentOrder, tag: MemberTag): Promise<number | null> {
  if (isQuotaReset(order) || !isPaidAndApplied(order)) return null;
  return readSubscription(await guardedCall(tag, getMySubscription))?.subscriptionVersion ?? null;
}

/** The orders that the service has applied, though the member's subscription took a while to show it. */
const granted = new Set<number>();

/** Once for each: whoever has paid is not told to buy while the app still asks for the rest. */
function announceGrant({ orderId }: PaymentOrder): void {
  if (granted.has(orderId)) return;
  granted.add(orderId);
  markMemberEntitlementChanged();
}

function announceSuccess(order: PaymentOrder): void {
  const { orderId } = order;
  markMemberEntitlementChanged();
  requestMemberReticket('purchase');
  logApp('info', '[PURCHASE] purchase.success', { orderId });
  if (isQuotaReset(order)) logApp('info', '[PURCHASE] reset.applied', { orderId });
}

/**
 * Reads an order, and forgets the records of one that is over. `owner` is the member whose record names it: to anybody
 * else the service denies that it exists. A screen asks for whoever is signed in now.
 */
export async function queryOrder(orderId: number, trigger: string, owner?: MemberTag): Promise<OrderQueryResult> {
  const tag = owner === undefined ? await memberTag() : owner;
  const res = await guardedCall(tag, (token) => getPaymentOrder(token, String(orderId)));
  const fetchedAtMs = systemClock.now();
  const order = orderIn(res);
  if (!order) return giveUp(res, orderId, trigger);
  const memberVer = await memberVersionFor(order, tag);
  // It is no news for whoever has signed in meanwhile, and its owner's records have to stay.
  if ((await memberTag()) !== tag) return giveUp(failedResult(ACCOUNT_CHANGED), orderId, trigger);
  const success = isPurchaseSuccess(order, memberVer);
  const terminal = success || isTerminal(order);
  if (terminal) await Promise.all([clearPending(orderId, tag), clearTracked(orderId, tag)]);
  if (success) announceSuccess(order);
  else if (!terminal && isPaidAndApplied(order)) announceGrant(order);
  const result: OrderQueryResult = { ok: true, order, memberVer, fetchedAtMs, success, terminal };
  logApp('info', '[PURCHASE] order.query', {
    trigger,
    orderId,
    payStatus: order.paymentStatus,
    entStatus: order.entitlementStatus,
    appliedVer: order.appliedSubscriptionVersion,
    memberVer,
    outcome: queryOutcome(result),
    cont: `${order.availableActions ? 'api' : 'infer'}:${canContinuePayment(order) ? 1 : 0}`,
  });
  return result;
}
