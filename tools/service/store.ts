/*
 * Runs a small shop in memory, with a fixed price list, checkouts and orders, behind a set of
 * member routes. A preview stores a checkout, a create turns a checkout or a direct choice into an
 * order, and `pay` marks the order paid and changes the membership. An order stores no status:
 * whether it is open, expired or paid is worked out from its times and the world's clock at each
 * reply. Each store starts empty and shares only the price list with others.
 */
import { randomUUID } from 'node:crypto';
import { asText, type JsonRecord } from '@/utils/common/check';
import type { Account, Device, Devices } from './devices';
import { pageOf, refusal, success, type Reply, type Routes } from './exchange';
import type { Memberships } from './membership';
import { DAY, isoTime, MINUTE, type World } from './world';

/**
 * After this a checkout can no longer become a new order, though a repeated create still gets the
 * order it already made.
 */
const CHECKOUT_LIFE_MS = 10 * MINUTE;
const PAYMENT_WINDOW_MS = 15 * MINUTE;
/**
 * Counts unpaid orders within their window, for each account on its own.
 */
const MAX_OPEN_ORDERS = 3;
const PAYMENT_METHODS = ['ALIPAYH5', 'WECHAT'];
const CURRENCY = 'CNY';

interface Product {
  productId: string;
  displayName: string;
  price: string;
  duration?: string;
  /**
   * What a purchase really adds. `duration` is only sent to the app, so the two must be kept in
   * step: P2Y goes with 730. A reset adds 0.
   */
  days: number;
  badge?: string;
}

const PRODUCTS: readonly Product[] = [
  { productId: 'MONTHLY', displayName: '月付套餐', price: '28.00', duration: 'P1M', days: 30 },
  { productId: 'YEARLY', displayName: '年付套餐', price: '238.00', duration: 'P1Y', days: 365, badge: '推荐' },
  { productId: 'TWO_YEAR', displayName: '两年套餐', price: '398.00', duration: 'P2Y', days: 730 },
  { productId: 'TRAFFIC_RESET', displayName: '流量重置包', price: '12.00', days: 0 },
];

/**
 * Goes by the product's id, and the effect, the highlights and the handling of a payment all
 * follow from it.
 */
const isReset = ({ productId }: Product) => productId === 'TRAFFIC_RESET';

/**
 * The one source of version and snapshot id: the list sends them from here and `chosen` checks
 * requests against them. MONTHLY gets the snapshot id price-monthly-1. The days are left out of
 * what is sent.
 */
function describe(product: Product): JsonRecord {
  const { productId, displayName, price, duration, badge } = product;
  return {
    productId,
    planVersion: 1,
    priceSnapshotId: `price-${productId.toLowerCase()}-1`,
    displayName,
    displayPrice: price,
    paymentAmount: price,
    currency: CURRENCY,
    ...(duration && { duration }),
    ...(badge && { badge }),
    benefitHighlights: isReset(product) ? ['恢复当期全部流量'] : ['每期 150 GB 流量', '全部线路', '最多 3 台装置'],
    benefits: { usagePolicy: 'ACCOUNT_PERIOD_QUOTA_V1' },
    effectKind: isReset(product) ? 'PERIOD_QUOTA_RESET' : 'SUBSCRIPTION_EXTENSION',
    requiresCheckoutPreview: isReset(product),
    availablePaymentMethods: PAYMENT_METHODS,
    salability: 'AVAILABLE',
  };
}

/**
 * Stays in the list after use. What marks it as spent is an order that carries its id.
 */
interface Checkout {
  id: string;
  account: Account;
  product: Product;
  paymentMethod: string;
  expiresAt: number;
}

interface Order {
  orderId: number;
  account: Account;
  idempotencyKey: string;
  /**
   * Null when the order was made straight from the price list.
   */
  checkoutId: string | null;
  product: Product;
  paymentMethod: string;
  createdAt: number;
  /**
   * Null means unpaid. Once set, the order counts as paid however much time passes.
   */
  paidAt: number | null;
  /** What the payment brought: a change to the subscription, or a fresh period quota. */
  grantId: string | null;
  /**
   * Stays null for a reset, which does not extend the subscription.
   */
  subscriptionVersion: number | null;
}

/** Plans, checkouts and orders. Nobody pays here: a test or a developer declares an order paid. */
export function createStore({ now }: World, devices: Devices, memberships: Memberships) {
  // Handed out by the store, so a test can switch purchases off. The payment config route sends
  // this object as it is, so a field added here goes to the app too.
  const config = { purchaseEnabled: true };
  const checkouts: Checkout[] = [];
  /** Newest first. */
  const orders: Order[] = [];

  // An order made at 12:00 is open until just before 12:15 and no longer at 12:15 sharp. Paying it
  // closes it at once.
  const isOpen = (order: Order) => order.paidAt === null && order.createdAt + PAYMENT_WINDOW_MS > now();

  function view(order: Order): JsonRecord {
    const { orderId, product, paymentMethod, createdAt, paidAt, grantId } = order;
    const paid = paidAt === null ? null : isoTime(paidAt);
    // Counts only while the order is unpaid; for a paid one the reply below passes over it.
    const status = isOpen(order) ? 'OPEN_UNPAID' : 'EXPIRED';
    return {
      orderId,
      merchantOrderId: `VT${String(orderId).padStart(10, '0')}`,
      productId: product.productId,
      planVersion: 1,
      paymentMethod,
      amount: product.price,
      currency: CURRENCY,
      createdAt: isoTime(createdAt),
      expiresAt: isoTime(createdAt + PAYMENT_WINDOW_MS),
      serverTime: isoTime(now()),
      paymentStatus: paid ? 'PAID' : status,
      entitlementStatus: paid ? 'APPLIED' : 'NOT_APPLIED',
      dataStatus: paid ? 'AVAILABLE' : null,
      effectKind: describe(product)['effectKind'],
      nonApplicationReason: null,
      availableActions: isOpen(order) ? ['CONTINUE_PAYMENT'] : [],
      cashierUrl: isOpen(order) ? `https://pay.veltrane.test/orders/${orderId}` : null,
      providerConfirmedAt: paid,
      appliedAt: paid,
      grantId,
      appliedSubscriptionVersion: order.subscriptionVersion,
      quotaResetGenerationId: isReset(product) ? grantId : null,
      quotaAppliedAt: isReset(product) ? paid : null,
    };
  }

  /** The product and payment method that a request names, checked against the price list. */
  function chosen(body: JsonRecord): Pick<Checkout, 'product' | 'paymentMethod'> | null {
    // Gives back the price list's own object, not a copy. `create` relies on that when it compares
    // products by identity.
    const product = PRODUCTS.find((one) => one.productId === body['productId']);
    const paymentMethod = asText(body['paymentMethod']);
    if (!product || !paymentMethod || !PAYMENT_METHODS.includes(paymentMethod)) return null;
    const { planVersion, priceSnapshotId } = describe(product);
    // Strict comparison: a version sent as the text "1" does not match the number 1.
    const isCurrent = body['planVersion'] === planVersion && body['priceSnapshotId'] === priceSnapshotId;
    return isCurrent ? { product, paymentMethod } : null;
  }

  function preview(body: JsonRecord, { account }: Device): Reply {
    const choice = chosen(body);
    if (!choice) return refusal('INVALID_PURCHASE_REQUEST');
    const membership = memberships.of(account);
    if (isReset(choice.product)) {
      // A reset needs a running subscription and a quota that is used up. The subscription is
      // checked first, so a lapsed member hears of that and not of the quota.
      if (memberships.statusOf(membership) !== 'ACTIVE') return refusal('SUBSCRIPTION_EXPIRED');
      if (memberships.availableBytes(membership) > 0) return refusal('QUOTA_NOT_EXHAUSTED');
    }
    // The choice is kept with the checkout, so the create needs only its id and takes product and
    // payment method from here.
    const checkout = { id: randomUUID(), account, ...choice, expiresAt: now() + CHECKOUT_LIFE_MS };
    checkouts.push(checkout);
    const { planVersion, priceSnapshotId, effectKind } = describe(choice.product);
    const { productId } = choice.product;
    const { locale } = body;
    // Adds the days to the later of now and the present end, so time already paid for is not lost:
    // 10 days left and a yearly plan give 375 days. A member without an end date starts from now.
    // The reply uses this for plans only.
    const until = Math.max(now(), membership.validUntil ?? 0) + choice.product.days * DAY;
    return success({
      checkoutId: checkout.id,
      expiresAt: isoTime(checkout.expiresAt),
      serverTime: isoTime(now()),
      input: { productId, planVersion, priceSnapshotId, paymentMethod: choice.paymentMethod, locale },
      amount: choice.product.price,
      effectKind,
      ...(isReset(choice.product)
        ? {
            quotaSnapshot: { version: 3, resetPolicy: { periodQuotaBytes: memberships.periodQuotaBytes } },
            quotaValidUntil: isoTime(membership.periodEndsAt),
          }
        : { estimatedSubscriptionValidUntil: isoTime(until) }),
    });
  }

  function create(body: JsonRecord, { account, deviceId }: Device): Reply {
    const idempotencyKey = asText(body['idempotencyKey']);
    const checkoutId = asText(body['checkoutId']);
    if (!config.purchaseEnabled) return refusal('PAYMENT_DISABLED');
    if (body['deviceId'] !== deviceId) return refusal('DEVICE_NOT_AUTHORIZED');
    // Another account's checkout is not found, just like an unknown one.
    const checkout = checkouts.find((one) => one.id === checkoutId && one.account === account);
    // A checkout id that finds nothing leaves no choice, and the request is refused below instead
    // of falling back to the fields in its body.
    const choice = checkoutId ? checkout : chosen(body);
    if (!idempotencyKey || !choice) return refusal('INVALID_PURCHASE_REQUEST');

    const mine = orders.filter((one) => one.account === account);
    // A known key is answered before the checkout's age and the limit are looked at, so a retry
    // after a lost reply gets its order again and no second one is made.
    const same = mine.find((one) => one.idempotencyKey === idempotencyKey);
    if (same) {
      // For a direct purchase both checkout ids are null, so the product decides.
      const isRepeated = same.product === choice.product && same.checkoutId === checkoutId;
      return isRepeated ? success(view(same)) : refusal('IDEMPOTENCY_CONFLICT');
    }
    // The id is tested first because direct orders hold null, and a request without a checkout
    // would otherwise match one of them.
    const submitted = checkoutId && mine.find((one) => one.checkoutId === checkoutId);
    if (submitted) return refusal('CHECKOUT_ALREADY_SUBMITTED', { orderId: submitted.orderId });
    // Direct purchases have no checkout and skip this test.
    if (checkout && checkout.expiresAt <= now()) return refusal('CHECKOUT_STALE');
    const open = mine.filter(isOpen);
    // New orders go to the front, so the last open one is the oldest and the first to make room.
    const oldest = open.at(-1);
    if (oldest && open.length >= MAX_OPEN_ORDERS) {
      const nearestExpiresAt = isoTime(oldest.createdAt + PAYMENT_WINDOW_MS);
      return refusal('OPEN_ORDER_LIMIT_REACHED', { maxOpenOrders: MAX_OPEN_ORDERS, nearestExpiresAt });
    }
    const { product, paymentMethod } = choice;
    // The number follows from how many orders there are: 50001 for the first, 50002 for the
    // second. It stays unique because orders are never taken out of the list.
    const order: Order = {
      orderId: 50_001 + orders.length,
      account,
      idempotencyKey,
      checkoutId,
      product,
      paymentMethod,
      createdAt: now(),
      paidAt: null,
      grantId: null,
      subscriptionVersion: null,
    };
    orders.unshift(order);
    return success(view(order));
  }

  /** Declares an order paid and gives the member what was bought. */
  function pay(orderId: number): void {
    const order = orders.find((one) => one.orderId === orderId);
    // Refuses an unknown, an expired and an already paid order alike, so nothing is granted twice.
    if (!order || !isOpen(order)) throw new Error(`order ${orderId} is not open`);
    const { account, product, paymentMethod } = order;
    const membership = memberships.of(account);
    // Set before anything is granted; from here on the order is no longer open and cannot be paid
    // again.
    order.paidAt = now();
    if (isReset(product)) {
      membership.usedBytes = 0;
      // A reset empties the usage and raises the count, then returns without touching the
      // subscription's length. Its grant gets a random id, which the reply also sends as the
      // quota's generation.
      membership.resetCount += 1;
      order.grantId = randomUUID();
      return;
    }
    const payment = { amount: product.price, currencyCode: CURRENCY, paymentMethod, paidAt: isoTime(now()) };
    const source = { sourceType: 'PURCHASE', productId: product.productId, payment } as const;
    order.grantId = memberships.extend(account, product.days, source).grantId;
    // Read only after the extension has run, so that the order names the version that follows the
    // purchase.
    order.subscriptionVersion = membership.subscriptionVersion;
  }

  const routes: Routes = {
    'GET /api/v1/member/payment-config': devices.member(() => success(config)),

    'GET /api/v1/subscription/products': devices.member(() =>
      config.purchaseEnabled ? success({ items: PRODUCTS.map(describe) }) : refusal('PAYMENT_DISABLED'),
    ),

    'POST /api/v1/payment-orders/preview': devices.member(({ body }, device) => preview(body, device)),
    'POST /api/v1/payment-orders': devices.member(({ body }, device) => create(body, device)),

    'GET /api/v1/payment-orders': devices.member(({ query }, { account }) => {
      // Pages the raw orders first, so only those on the page are turned into replies.
      const { items, nextCursor } = pageOf(
        orders.filter((one) => one.account === account),
        query,
      );
      return success({ items: items.map(view), nextCursor });
    }),

    'GET /api/v1/payment-orders/by-attempt/:key': devices.member(({ params }, { account }) => {
      // Lets the app find an order by the key it sent when the reply to the create never reached
      // it.
      const order = orders.find((one) => one.account === account && one.idempotencyKey === params['key']);
      return order ? success(view(order)) : refusal('PAYMENT_ATTEMPT_NOT_FOUND');
    }),

    'GET /api/v1/payment-orders/:id': devices.member(({ params }, { account }) => {
      // The number is turned into text to compare with the path, and another member's order is
      // answered as NOT_FOUND.
      const order = orders.find((one) => one.account === account && String(one.orderId) === params['id']);
      return order ? success(view(order)) : refusal('NOT_FOUND');
    }),
  };

  // Orders and checkouts stay inside; from outside they change only through the routes and `pay`.
  return { routes, config, pay };
}

export type Store = ReturnType<typeof createStore>;
