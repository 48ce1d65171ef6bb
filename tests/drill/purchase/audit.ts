import type { Account } from '@/tools/service/devices';
import { DAY, isoTime } from '@/tools/service/world';
import type { JsonRecord } from '@/utils/common/check';
import { RECORD_LIFE_MS, type Judge } from './judge';
import type { Phone } from './phone';
import { CASHIER, CHECKOUT, DASHBOARD, ORDERS, type Screen } from './router';
import type { Purchase, Scene } from './scene';

/** The slowest request has landed by then. */
const SETTLE_MS = 45_000;
const READING_MS = 2_000;

interface Audit {
  scene: Scene;
  phone: Phone;
  judge: Judge;
  buyer: Account;
  productId: Purchase['productId'];
}

function isBusy(screen: Screen): boolean {
  if (screen.path === CHECKOUT) return screen.flow.store.get().submitting || screen.flow.store.get().state === 'loading';
  if (screen.path === CASHIER) return screen.flow.store.get().closing || screen.flow.store.get().status === 'loading';
  return screen.path === ORDERS && screen.flow.store.get().state === 'loading';
}

async function running({ phone }: Audit) {
  const { router, ...run } = await phone.whenRunning();
  if (!router) throw new Error('nobody is signed in');
  return { ...run, router };
}

/** No busy flag, lock or timer is left. */
export async function expectRest(audit: Audit): Promise<void> {
  const { clock } = audit.scene;
  await clock.sleep(SETTLE_MS);
  const { app, router, timers } = await running(audit);
  await clock.sleep(READING_MS);
  const busy = router.screens().filter(isBusy).map(({ path }) => path);
  router.dismissTo(DASHBOARD);
  let isLocked = true;
  void app.withSubmitLock(`m${audit.buyer.id}`, 'recover', async () => (isLocked = false));
  await clock.sleep(READING_MS);
  expect({ busy, isLocked, timers: timers.left() }).toEqual({ busy: [], isLocked: false, timers: [] });
}

/**
 * An attempt that counts as never sent, or whose tries are spent, is not looked up. When its order was paid from the
 * list, the app never learns that the two belong together, and the record goes only with its age.
 */
const isLeftToLapse = ({ orderId, mayHaveLanded, autoTries }: JsonRecord) =>
  orderId === null && (mayHaveLanded === false || autoTries === 3);

/** After a restart the order stands in the list as done, and no record of it is left. */
export async function expectOrderDone(audit: Audit): Promise<void> {
  const { scene, phone, judge, buyer, productId } = audit;
  const { clock } = scene;
  const [order] = judge.paidOrders(buyer);
  phone.kill();
  const { app, router } = await running(audit);
  await clock.sleep(READING_MS);

  router.navigate(ORDERS);
  const orders = router.screens().at(-1);
  await clock.sleep(READING_MS);
  const cards = orders?.path === ORDERS ? app.orderCards(orders.flow.store.get(), orders.flow) : [];
  expect(cards.find(({ orderId }) => orderId === order?.orderId)?.label).toBe(productId === 'TRAFFIC_RESET' ? '流量重置完成' : '已开通');
  const left = () => (order ? judge.recordsNaming(order) : []);
  if (left().length > 0 && left().every(isLeftToLapse)) {
    await clock.sleep(RECORD_LIFE_MS);
    phone.kill();
    await running(audit);
    await clock.sleep(READING_MS);
  }
  expect(left()).toEqual([]);
}

const DAYS = { MONTHLY: 30, YEARLY: 365, TRAFFIC_RESET: 0 };

/** The dashboard shows a full quota, and a plan that ends as much later as was bought. */
export async function expectDashboard(audit: Audit, endBefore: number): Promise<void> {
  const { app } = await running(audit);
  const readDashboard = await (await app.loadDashboard()).openDashboard();
  await audit.scene.clock.sleep(READING_MS);
  expect(readDashboard()).toMatchObject({
    periodQuota: { amountText: '150 GB', exhausted: false },
    validUntil: isoTime(endBefore + DAYS[audit.productId] * DAY),
  });
}
