/*
 * Answers previews and creates. A preview checks a draft and stores a priced checkout; a create
 * turns such a checkout, or a plain draft, into an order in the shared book. A create looks for a
 * known key before it weighs anything else about the purchase, so a retry gets its first order
 * back even when the checkout has gone stale or the limit is reached. Only after all checks is the
 * order entered, and only then can a queued failure spoil the reply.
 */
import { randomUUID } from 'node:crypto';
import { asText, type JsonRecord } from '@/utils/common/check';
import type { Account, Device } from '../devices';
import { refusal, success, type Reply } from '../exchange';
import type { Memberships } from '../membership';
import { DAY, isoTime, MINUTE, type World } from '../world';
import { describeOrder, isSettled, isUnpaid, type Order, type OrderBook, type OrderStage, type Wish } from './orders';
import { daysOf, isReset, type Product } from './products';

const CHECKOUT_LIFE_MS = 10 * MINUTE;
const RESET_CONTRACT_VERSION = 3;
/**
 * Between 16 and 128 letters, digits, underscores or hyphens; a UUID with its 36 characters fits.
 */
const IDEMPOTENCY_KEY = /^[\w-]{16,128}$/;

type Choice = Pick<Wish, 'product' | 'paymentMethod'>;

/**
 * Holds the price list's own product object. The copy is made when the order is entered.
 */
interface Checkout extends Choice {
  id: string;
  account: Account;
  expiresAt: number;
  /** Of the quota that it was priced for. */
  resetCount: number;
}

/** A create that goes wrong at the payment provider, after the order has been entered. */
interface CreateFailure {
  errorCode: 'PAYMENT_PROVIDER_REJECTED' | 'PAYMENT_CREATE_UNKNOWN' | 'ORDER_CREATE_PENDING_RECOVERY';
  providerErrorCode?: string;
  /**
   * The stage in which the order stays behind; `creating` when left out.
   */
  leaves?: OrderStage;
  /**
   * False keeps the order's number out of the refusal, so the app has to find the order by its
   * key.
   */
  namesOrder?: boolean;
}

interface Shop {
  memberships: Memberships;
  book: OrderBook;
  products: Product[];
  config: { maxOpenOrders: number };
}

/** Prices checkouts and takes orders: one order a key, and one a checkout. */
export function createTill({ now }: World, { memberships, book, products, config }: Shop) {
  const checkouts: Checkout[] = [];
  // Used first in, first out, one for each order entered. A create refused by an earlier check
  // uses none up.
  const failures: CreateFailure[] = [];

  /** What a draft names, or the code with which it is refused. */
  function choose({ productId, planVersion, priceSnapshotId, ...draft }: JsonRecord): Choice | string {
    const paymentMethod = asText(draft['paymentMethod']);
    // Missing names are told apart from a missing price snapshot, which has a code of its own
    // below.
    if (!productId || !paymentMethod || !asText(draft['locale'])) return 'INVALID_PURCHASE_REQUEST';
    if (!planVersion || !priceSnapshotId) return 'PURCHASE_SNAPSHOT_INCOMPLETE';
    const product = products.find((one) => one.productId === productId && one.salability === 'AVAILABLE');
    // Covers an unknown product too: its version is undefined, which cannot equal the version that
    // the line above has required.
    if (product?.planVersion !== planVersion || product.priceSnapshotId !== priceSnapshotId) return 'PRODUCT_UNAVAILABLE';
    // A product without a list of methods offers none.
    const isOffered = product.availablePaymentMethods?.includes(paymentMethod);
    return isOffered ? { product, paymentMethod } : 'PAYMENT_METHOD_UNAVAILABLE';
  }

  function preview(body: JsonRecord, { account, deviceId }: Device): Reply {
    if (body['deviceId'] !== deviceId) return refusal('DEVICE_NOT_AUTHORIZED');
    const choice = choose(body);
    // A string is the refusal's code; an object is a valid choice.
    if (typeof choice === 'string') return refusal(choice);
    const { product, paymentMethod } = choice;
    const membership = memberships.of(account);
    if (isReset(product)) {
      // Checked before the obstacle, so an app with another contract version is told to upgrade
      // even when no reset is due.
      if (body['resetContractVersion'] !== RESET_CONTRACT_VERSION) return refusal('RESET_CONTRACT_UPGRADE_REQUIRED');
      const obstacle = memberships.resetObstacle(membership);
      if (obstacle) return refusal(obstacle);
    }
    // The count is noted in the checkout, to show at the create whether the quota has been reset
    // meanwhile.
    const { resetCount, validUntil, periodEndsAt } = membership;
    const checkout = { id: randomUUID(), account, ...choice, resetCount, expiresAt: now() + CHECKOUT_LIFE_MS };
    checkouts.push(checkout);
    const { productId, planVersion, priceSnapshotId } = product;
    const resetPolicy = { periodQuotaBytes: memberships.periodQuotaBytes };
    // A plan's estimate starts from the later of now and the present end: with 10 days left a
    // monthly plan gives 40 days from now, and a lapsed membership gives 30.
    return success({
      checkoutId: checkout.id,
      expiresAt: isoTime(checkout.expiresAt),
      serverTime: isoTime(now()),
      input: { productId, planVersion, priceSnapshotId, paymentMethod, locale: body['locale'] },
      amount: product.paymentAmount,
      effectKind: product.effectKind,
      ...(isReset(product)
        ? { quotaSnapshot: { version: RESET_CONTRACT_VERSION, resetPolicy }, quotaValidUntil: isoTime(periodEndsAt) }
        : { estimatedSubscriptionValidUntil: isoTime(Math.max(now(), validUntil ?? 0) + daysOf(product) * DAY) }),
    });
  }

  /** A key that is known gets its order again, whatever has become of the price list since. */
  function repeat(order: Order, body: JsonRecord): Reply {
    const { checkoutId, paymentMethod, product, orderId } = order;
    const { productId, planVersion, priceSnapshotId } = product;
    // An order from a checkout is matched by the checkout alone, another by the four fields of its
    // draft. These come from the order's own copy of the product, so a new price in the list
    // causes no conflict.
    const first = checkoutId ? { checkoutId } : { productId, planVersion, priceSnapshotId, paymentMethod };
    // A field left out of the repeated request differs as well, and so counts as a conflict.
    if (Object.entries(first).some(([name, value]) => body[name] !== value)) return refusal('IDEMPOTENCY_CONFLICT');
    if (order.stage === 'creating') return refusal('ORDER_CREATE_PENDING_RECOVERY', { orderId });
    return success(describeOrder(order, now()));
  }

  function refuseCheckout({ id, account, product, expiresAt, resetCount }: Checkout): Reply | null {
    const orders = book.orders(account);
    // Looked at before the checkout's age, so a checkout already used names its order even after
    // it has run out.
    const submitted = orders.find((one) => one.checkoutId === id);
    if (submitted) return refusal('CHECKOUT_ALREADY_SUBMITTED', { orderId: submitted.orderId });
    if (expiresAt <= now()) return refusal('CHECKOUT_STALE');
    if (!isReset(product)) return null;
    // Reading the orders has just expired the overdue ones, so an unpaid reset stops blocking once
    // its window closes.
    const pending = orders.find((one) => isReset(one.product) && !isSettled(one));
    if (pending) return refusal('QUOTA_RESET_PAYMENT_PENDING', { orderId: pending.orderId });
    const membership = memberships.of(account);
    // Priced at count 2 and submitted at count 3, the checkout belongs to a quota that is gone.
    if (membership.resetCount !== resetCount) return refusal('QUOTA_GENERATION_CHANGED');
    // Asked again, since the membership may have changed since the preview.
    const obstacle = memberships.resetObstacle(membership);
    return obstacle ? refusal(obstacle) : null;
  }

  function take(wish: Wish): Reply {
    const { maxOpenOrders } = config;
    const unpaid = book.orders(wish.account).filter(isUnpaid);
    // The orders come newest first, so the last one is the next to expire. With a limit of 3 and
    // three unpaid orders, a fourth is refused with that one's expiry.
    const oldest = unpaid.at(-1);
    if (oldest && unpaid.length >= maxOpenOrders) {
      return refusal('OPEN_ORDER_LIMIT_REACHED', { maxOpenOrders, nearestExpiresAt: isoTime(oldest.expiresAt) });
    }
    // Entered before a failure is considered, so a create that fails still leaves an order, and a
    // retry with the same key finds it.
    const order = book.enter(wish);
    const failure = failures.shift();
    if (!failure) return success(describeOrder(order, now()));
    // Takes out what only steers the failure; what remains is sent with the refusal.
    const { errorCode, leaves = 'creating', namesOrder = true, ...details } = failure;
    book.move(order.orderId, leaves);
    return refusal(errorCode, { ...details, ...(namesOrder && { orderId: order.orderId }) });
  }

  function create(body: JsonRecord, { account, deviceId }: Device): Reply {
    // A key that is not text becomes empty and fails the pattern below.
    const idempotencyKey = asText(body['idempotencyKey']) ?? '';
    if (body['deviceId'] !== deviceId) return refusal('DEVICE_NOT_AUTHORIZED');
    if (!IDEMPOTENCY_KEY.test(idempotencyKey)) return refusal('INVALID_PURCHASE_REQUEST');
    const known = book.orders(account).find((one) => one.idempotencyKey === idempotencyKey);
    if (known) return repeat(known, body);

    // The field's presence decides, not its value: a null checkout is refused and does not fall
    // back to a plain draft.
    if ('checkoutId' in body) {
      // Another account's checkout is treated like an unknown one.
      const checkout = checkouts.find((one) => one.id === body['checkoutId'] && one.account === account);
      if (!checkout) return refusal('INVALID_PURCHASE_REQUEST');
      const { id, product, paymentMethod } = checkout;
      return refuseCheckout(checkout) ?? take({ account, product, paymentMethod, idempotencyKey, checkoutId: id });
    }
    const choice = choose(body);
    if (typeof choice === 'string') return refusal(choice);
    // A reset must come through a preview, where the quota's count is noted.
    if (choice.product.requiresCheckoutPreview) return refusal('CHECKOUT_REQUIRED');
    return take({ account, ...choice, idempotencyKey, checkoutId: null });
  }

  return { preview, create, failNextCreate: (failure: CreateFailure) => void failures.push(failure) };
}
