/*
 * Joins the price list, the order book and the till into one set of member routes, and hands a
 * test direct grips on the same state. The routes and the till share one config object and one
 * product list, so a change made to either holds from the next request on. Requests that buy pass
 * two switches before they reach the till, while those that read orders go straight to the book
 * and still answer when selling is off.
 */
import { randomUUID } from 'node:crypto';
import type { Account, Devices, MemberHandler } from '../devices';
import { pageOf, refusal, success, type Routes } from '../exchange';
import type { Memberships } from '../membership';
import type { World } from '../world';
import { createOrderBook, describeOrder, type Order, type OrderStage } from './orders';
import { createProducts } from './products';
import { createTill } from './till';

export { merchantOrderId, PAYMENT_HOST, type Order, type OrderStage } from './orders';

interface OrderMadeElsewhere {
  productId?: string;
  paymentMethod?: string;
  stage?: OrderStage;
}

/** Plans, checkouts and orders. No money moves: the payment page or a test declares an order paid. */
export function createShop(world: World, devices: Devices, memberships: Memberships) {
  // Read anew on every request. With `isConfigured` false even the payment config is refused; with
  // `purchaseEnabled` false that route still answers, so the app can read the switch.
  const config = { purchaseEnabled: true, isConfigured: true, maxOpenOrders: 3 };
  const products = createProducts();
  const book = createOrderBook(world, memberships);
  const till = createTill(world, { memberships, book, products, config });
  const { orders, order, move, pay, forget } = book;
  const describe = (one: Order) => describeOrder(one, world.now());

  const whenConfigured = (handle: MemberHandler) =>
    devices.member((...call) => (config.isConfigured ? handle(...call) : refusal('PAYMENT_CONFIG_UNAVAILABLE')));
  // Nested inside the configuration check, so with both switches off the reply is
  // PAYMENT_CONFIG_UNAVAILABLE.
  const whenSelling = (handle: MemberHandler) =>
    whenConfigured((...call) => (config.purchaseEnabled ? handle(...call) : refusal('PAYMENT_DISABLED')));

  const routes: Routes = {
    'GET /api/v1/member/payment-config': whenConfigured(() => success({ purchaseEnabled: config.purchaseEnabled })),
    'GET /api/v1/subscription/products': whenSelling(() => success({ items: products })),
    'POST /api/v1/payment-orders/preview': whenSelling(({ body }, device) => till.preview(body, device)),
    'POST /api/v1/payment-orders': whenSelling(({ body }, device) => till.create(body, device)),

    'GET /api/v1/payment-orders': devices.member(({ query }, { account }) =>
      success(pageOf(orders(account).map(describe), query)),
    ),

    'GET /api/v1/payment-orders/by-attempt/:key': devices.member(({ params }, { account }) => {
      const found = orders(account).find((one) => one.idempotencyKey === params['key']);
      return found ? success(describe(found)) : refusal('PAYMENT_ATTEMPT_NOT_FOUND');
    }),

    'GET /api/v1/payment-orders/:id': devices.member(({ params }, { account }) => {
      // Compared as text, so an id such as "050001" finds nothing rather than order 50001.
      const found = orders(account).find((one) => String(one.orderId) === params['id']);
      return found ? success(describe(found)) : refusal('NOT_FOUND');
    }),
  };

  /** An order as from another device. */
  function add(account: Account, made: OrderMadeElsewhere = {}): Order {
    const { productId = 'MONTHLY', paymentMethod = 'ALIPAYH5', stage = 'open' } = made;
    const product = products.find((one) => one.productId === productId);
    if (!product) throw new Error(`there is no product ${productId}`);
    // Goes past the till: neither the limit on open orders nor a queued failure applies here, and
    // the random key matches no attempt of the app.
    const { orderId } = book.enter({ account, product, paymentMethod, idempotencyKey: randomUUID(), checkoutId: null });
    // Even a finished stage is reached through `move`, which sets the payment time and the grant
    // that belong to it.
    return move(orderId, stage);
  }

  return {
    routes,
    config,
    products,
    orders,
    order,
    move,
    pay,
    forget,
    add,
    failNextCreate: till.failNextCreate,

    /** So many plans bought before, each an order and an entry in the history. */
    fill(account: Account, count: number): void {
      // Each round extends the membership too: a count of 3 adds three monthly plans of 30 days.
      for (let made = 0; made < count; made += 1) add(account, { stage: 'applied' });
    },
  };
}
