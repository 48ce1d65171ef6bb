/*
 * Keeps the orders in memory and derives what each one says of its payment, entitlement and data
 * from a single stage. An order is entered as open, and `move` then carries it to any other stage,
 * noting the payment time and changing the membership where the new stage calls for it. Expiry
 * runs on no timer: overdue orders are marked whenever the book is read, so lookups go through
 * `orders` before a stage is trusted.
 */
import { randomUUID } from 'node:crypto';
import type { JsonRecord } from '@/utils/common/check';
import type { Account } from '../devices';
import type { Memberships } from '../membership';
import { isoTime, MINUTE, type World } from '../world';
import { CURRENCY, daysOf, isReset, type Product } from './products';

export const PAYMENT_HOST = 'pay.veltrane.test';
/**
 * Counted from entry. An order entered at 12:00 is expired for a read at 12:15 sharp.
 */
const PAYMENT_WINDOW_MS = 15 * MINUTE;

/** Where an order may stand, and how it then tells of its payment, its entitlement and its data. */
const STAGES = {
  creating: ['CREATE_UNKNOWN', 'NOT_APPLIED', null],
  open: ['OPEN_UNPAID', 'NOT_APPLIED', null],
  verifying: ['VERIFYING', 'NOT_APPLIED', null],
  paid: ['PAID', 'PENDING', null],
  stuck: ['PAID', 'FAILED', null],
  partial: ['PAID', 'APPLIED', 'PARTIAL'],
  applied: ['PAID', 'APPLIED', 'AVAILABLE'],
  stopped: ['PAID', 'NOT_APPLIED', null],
  failed: ['PAYMENT_FAILED', 'NOT_APPLIED', null],
  expired: ['EXPIRED', 'NOT_APPLIED', null],
} as const;

/**
 * Taken from the table's keys, so a new row there is a new stage at once. `isUnpaid` and
 * `isSettled` name their stages by hand and must be looked at as well.
 */
export type OrderStage = keyof typeof STAGES;

/** What a member asks to buy. */
export interface Wish {
  account: Account;
  product: Product;
  paymentMethod: string;
  idempotencyKey: string;
  /**
   * Null for an order made without a preview; the till then compares a repeated request field by
   * field instead of by checkout.
   */
  checkoutId: string | null;
}

export interface Order extends Wish {
  orderId: number;
  /**
   * May still say open after the window has closed, until the book is next read.
   */
  stage: OrderStage;
  createdAt: number;
  expiresAt: number;
  /**
   * Set by the first move to a paid stage and kept through later moves.
   */
  paidAt: number | null;
  /** What the payment brought: a change to the subscription, or a fresh period quota. */
  grant: { id: string; at: number; subscriptionVersion: number | null } | null;
  /** Why a paid reset was not applied. */
  stopReason: string | null;
  /** Laid over the order's replies, for what a sound service would never say. */
  says: JsonRecord;
}

/**
 * These stages expire with time and count towards the limit on open orders. An order in
 * `verifying` does neither.
 */
export const isUnpaid = ({ stage }: Order) => stage === 'creating' || stage === 'open';
/**
 * An order that can change no more by itself. A reset in any other stage, `partial` and `stuck`
 * included, holds back a further reset.
 */
export const isSettled = ({ stage }: Order) => ['applied', 'stopped', 'failed', 'expired'].includes(stage);
/**
 * Order 50001 becomes VT0000050001.
 */
export const merchantOrderId = ({ orderId }: Order) => `VT${String(orderId).padStart(10, '0')}`;

/**
 * Tests the type and not truthiness, so a time of 0 is still sent as a time, while a missing grant
 * gives null.
 */
const timeOrNull = (at: number | null | undefined) => (typeof at === 'number' ? isoTime(at) : null);

/** The order as it is sent. */
export function describeOrder(order: Order, now: number): JsonRecord {
  // Nothing is expired here: the order is told as its stage stands, so it should come fresh from
  // the book.
  const { orderId, product, stage, grant } = order;
  const [paymentStatus, entitlementStatus, dataStatus] = STAGES[stage];
  // One grant fills one of two groups of reply fields, by the kind of product; the other group is
  // sent as null.
  const [planGrant, resetGrant] = isReset(product) ? [null, grant] : [grant, null];
  return {
    orderId,
    merchantOrderId: merchantOrderId(order),
    productId: product.productId,
    planVersion: product.planVersion,
    paymentMethod: order.paymentMethod,
    amount: product.paymentAmount,
    currency: CURRENCY,
    createdAt: isoTime(order.createdAt),
    expiresAt: isoTime(order.expiresAt),
    serverTime: isoTime(now),
    paymentStatus,
    entitlementStatus,
    dataStatus,
    ...(planGrant && { grantStatus: 'APPLIED' }),
    effectKind: product.effectKind,
    nonApplicationReason: order.stopReason,
    availableActions: stage === 'open' ? ['CONTINUE_PAYMENT'] : [],
    cashierUrl: stage === 'open' ? `https://${PAYMENT_HOST}/orders/${orderId}` : null,
    providerConfirmedAt: timeOrNull(order.paidAt),
    appliedAt: timeOrNull(grant?.at),
    grantId: planGrant?.id ?? null,
    appliedSubscriptionVersion: planGrant?.subscriptionVersion ?? null,
    quotaResetGenerationId: resetGrant?.id ?? null,
    quotaAppliedAt: timeOrNull(resetGrant?.at),
    ...order.says,
  };
}

/** All orders, and what becomes of them. */
export function createOrderBook({ now }: World, memberships: Memberships) {
  // Newest first, because `enter` puts orders at the front. The till takes the last unpaid one as
  // the oldest.
  const book: Order[] = [];
  // Raised before use, so the first order is 50001. A forgotten order's number is not given out
  // again.
  let lastId = 50_000;

  /** Newest first; of one account, or of all. */
  function orders(account?: Account): Order[] {
    // Sweeps the whole book, whichever account is asked for. The result is a new array, but it
    // holds the book's own orders, so changing one changes the book.
    for (const one of book) if (isUnpaid(one) && one.expiresAt <= now()) one.stage = 'expired';
    return book.filter((one) => !account || one.account === account);
  }

  function order(orderId: number): Order {
    const found = orders().find((one) => one.orderId === orderId);
    if (!found) throw new Error(`there is no order ${orderId}`);
    return found;
  }

  function enter(wish: Wish): Order {
    // The product is copied, so a later change of price in the list leaves this order's amount
    // alone. The times and the number come from the book, not from the wish.
    const entered: Order = {
      ...wish,
      product: { ...wish.product },
      orderId: ++lastId,
      stage: 'open',
      createdAt: now(),
      expiresAt: now() + PAYMENT_WINDOW_MS,
      paidAt: null,
      grant: null,
      stopReason: null,
      says: {},
    };
    book.unshift(entered);
    return entered;
  }

  function grantPlan({ account, product, paymentMethod, paidAt }: Order): Order['grant'] {
    // `move` has set the payment time by now. An order paid at 10:00 and applied at 10:05 shows
    // 10:00 in its payment and 10:05 in its grant.
    const paid = isoTime(paidAt ?? now());
    const payment = { amount: product.paymentAmount, currencyCode: CURRENCY, paymentMethod, paidAt: paid };
    const source = { sourceType: 'PURCHASE', productId: product.productId, payment } as const;
    const { grantId } = memberships.extend(account, daysOf(product), source);
    // The version is read after the extension, so that it is the one the purchase led to.
    return { id: grantId, at: now(), subscriptionVersion: memberships.of(account).subscriptionVersion };
  }

  function grantReset({ account }: Order): Order['grant'] {
    const membership = memberships.of(account);
    membership.usedBytes = 0;
    // Makes checkouts priced for the earlier quota invalid: the till compares this count with the
    // one it noted at the preview.
    membership.resetCount += 1;
    return { id: randomUUID(), at: now(), subscriptionVersion: null };
  }

  /** Brings an order to a stage. What was bought is given once; a reset that is no longer due stops instead. */
  function move(orderId: number, stage: OrderStage): Order {
    const moved = order(orderId);
    const [paymentStatus, entitlementStatus] = STAGES[stage];
    // Both `partial` and `applied` count as applied. An order that goes through the first to the
    // second is granted once, since the grant is there the second time.
    const isDue = entitlementStatus === 'APPLIED' && !moved.grant;
    // Must be asked before anything is granted, as the grant itself changes the membership that is
    // examined.
    const obstacle = isReset(moved.product) ? memberships.resetObstacle(memberships.of(moved.account)) : null;
    if (paymentStatus === 'PAID') moved.paidAt ??= now();
    // A reset moved to `applied` against an obstacle ends as `stopped`, but moved to `paid` it
    // stays `paid`, as nothing is due yet.
    moved.stage = isDue && obstacle ? 'stopped' : stage;
    // Without an obstacle, a direct move to `stopped` gets the default reason. A move to another
    // stage clears the reason.
    moved.stopReason = moved.stage === 'stopped' ? (obstacle ?? 'QUOTA_ALREADY_RESET') : null;
    if (isDue && !obstacle) moved.grant = isReset(moved.product) ? grantReset(moved) : grantPlan(moved);
    return moved;
  }

  /** As a service that keeps its orders for a while only. */
  function forget(orderId: number): void {
    // An unknown number throws in `order` first. Otherwise `indexOf` would give -1 and `splice`
    // would take out the oldest order.
    book.splice(book.indexOf(order(orderId)), 1);
  }

  function pay(orderId: number): void {
    // The lookup expires overdue orders first, so paying after the window throws here. A reset
    // that meets an obstacle still ends as `stopped` in the move below.
    if (order(orderId).stage !== 'open') throw new Error(`order ${orderId} is not open`);
    move(orderId, 'applied');
  }

  return { orders, order, enter, move, pay, forget };
}

export type OrderBook = ReturnType<typeof createOrderBook>;
