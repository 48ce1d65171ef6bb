/*
 * Lets a member buy on one phone while strikes hit his requests, and checks what he was told
 * against what the service booked. The story signs him in, repeats glances until the current
 * errand counts as finished, and sends him away until the next one. The app's requests come back
 * in through onRequest, where the fate picks strikes that may break the request, kill the app,
 * lend the phone or move its clock. These parts share a few flags and the current errand, which
 * returnFor swaps in one step. After the last errand the strikes stop and the audit runs.
 */
import type { ServiceRequest } from '@/tools/service/exchange';
import { HOUR, isoTime } from '@/tools/service/world';
import { printTrail } from '../print-trail';
import { seededRandom } from '../random';
import { expectDashboard, expectOrderDone, expectRest } from './audit';
import { createJudge } from './judge';
import { createMember, GLANCE_MS } from './member';
import { createPhone, type Passage } from './phone';
import type { Errand, Purchase, Scene } from './scene';
import { STRIKES, type Reach, type StrikeName } from './strikes';

const PAYING_MS = 500;
/**
 * He leaves the app 200 ms after the browser opens, pays at 500 ms and is back at about 3_200 ms,
 * so the payment falls while the app is in the background.
 */
const IN_BROWSER_MS = 3_000;
const SIGN_IN_MS = 200;
const LONGEST_TRAIL = 600;
const LONGEST_PURCHASE_MS = 2 * HOUR;

/** What strikes the request with this number. */
export type Fate = (number: number, route: string) => readonly StrikeName[];

interface Options {
  seed?: number;
  /** Setting it up takes as long as all the rest. */
  opensDashboard?: boolean;
}

/**
 * Drops the prefix and replaces a number or UUID at the end: `GET /api/v1/payment-orders/17`
 * becomes `GET payment-orders/:id`, so lookups of different orders share one name.
 */
const routeOf = ({ method, path }: ServiceRequest) =>
  `${method} ${path.replace('/api/v1/', '').replace(/\/(\d+|[\da-f-]{36})$/, '/:id')}`;

/** One member's purchase under its fate, judged from its first request to the start after it. Gives the requests. */
export function playPurchase(scene: Scene, purchase: Purchase, fate: Fate, options?: Options): Promise<string[]> {
  return playErrands(scene, [{ ...purchase, awayMs: 0, app: 'ran on', leaves: 'told' }], fate, options);
}

/** The purchases of one member and his one phone, over weeks. The last of them is judged like a single one. */
export async function playErrands(
  scene: Scene,
  errands: readonly [Errand, ...Errand[]],
  fate: Fate,
  options: Options = {},
): Promise<string[]> {
  const { seed = 0, opensDashboard = true } = options;
  const { clock, service } = scene;
  const { shop, memberships } = service.state;
  const { next: random, pick } = seededRandom(seed);
  const [buyer, guest] = [scene.newMember('buyer'), scene.newMember('guest')];
  const beganAt = clock.now();
  const trail: [at: number, text: string][] = [];
  const note = (text: string) => void trail.push([clock.now() - beganAt, text]);
  const routes: string[] = [];
  let [errand] = errands;
  let hasSeenPage = false;
  let endBefore = 0;
  let isBuying = true;
  let isLent = false;
  let isAway = false;
  let hasReadDashboard = false;

  const judge = createJudge(scene, note);
  // Of the first errand only `hasWebView` is used here, and it holds for the whole play, whatever
  // later errands say.
  const phone = createPhone({ ...errand, scene, judge, random, note, onRequest, onBrowser, onEntry });
  let member = sendMember(errand);
  const visitor = sendMember({ productId: 'MONTHLY', isHasty: true });

  function sendMember(wish: Pick<Errand, 'productId' | 'isHasty'>) {
    const seenBefore = shop.orders(buyer).map(({ orderId }) => orderId);
    const isNew = (orderId: number) => !seenBefore.includes(orderId);
    return createMember({ ...wish, phone, note, reads, isNew, onPage: pay });
  }

  function reads(text: string): void {
    note(`reads ${text}`);
    judge.read(text);
  }

  /** The buyer pays every page that is opened for him; the guest only looks. */
  function pay(url: string): void {
    // The slash keeps order 17 from matching a page of order 117. An order of the guest is not
    // among the buyer's and stays unpaid.
    const order = shop.orders(buyer).find(({ orderId }) => url.endsWith(`/${orderId}`));
    if (!order) return;
    hasSeenPage = true;
    if (errand.leaves === 'unpaid') return;
    clock.setTimer(() => {
      // A page opened twice sets two timers; the second finds the order already moved on and does
      // not pay again.
      if (shop.order(order.orderId).stage !== 'open') return;
      note(`pays order ${order.orderId}`);
      judge.paid(shop.move(order.orderId, 'paid'));
      clock.setTimer(() => shop.move(order.orderId, 'applied'), errand.applyMs);
    }, PAYING_MS);
  }

  function onBrowser(url: string): void {
    pay(url);
    clock.setTimer(() => void phone.leaveFor(IN_BROWSER_MS), 200);
  }

  /**
   * He overlooks the plan's end date, which would soon stop him from trying. Only when the app has ended between
   * forgetting his order and telling him is the dashboard all that can show it; the audit sees that it does.
   */
  function onEntry(): void {
    hasReadDashboard ||= judge.hasLetGo(buyer);
  }

  async function lendPhone(): Promise<void> {
    if (isLent || isAway || !isBuying) return;
    isLent = true;
    await phone.changeMember(guest, pick([SIGN_IN_MS, 2_000]));
    for (let left = pick([1, 4, 25]); left > 0; left -= 1) await glanceOf(visitor);
    // `isLent` falls only once the buyer is signed in again, so no second loan can start while the
    // accounts change back.
    await phone.changeMember(buyer, SIGN_IN_MS);
    isLent = false;
  }

  function onRequest(request: ServiceRequest): Passage {
    // Requests are numbered from 0 in the order they are made. Renewals, and whatever comes after
    // the buying, get no number and no strike.
    const route = routeOf(request);
    // A lost renewal would end his sign-in, which is another story.
    const strikes = isBuying && route !== 'POST auth/refresh' ? fate(routes.push(route) - 1, route) : [];
    note(`  ${route} ${strikes.join(', ').toUpperCase()}`);
    const reach: Reach = {
      // The fault is set for the path but fires only for this very request object, so a parallel
      // request on the same path is spared.
      fault: (fault) => service.faults.set(request.path, { ...fault, times: 1, when: (one) => one === request }),
      hasOrder: () => shop.orders().some(({ idempotencyKey }) => idempotencyKey === request.body['idempotencyKey']),
      later: (ms, work) => clock.setTimer(work, ms),
      tapAgain: (isLent ? visitor : member).tapAgain,
      kill: phone.kill,
      leaveFor: (ms) => void phone.leaveFor(ms),
      lendPhone: () => void lendPhone(),
      leavePage: () => (isLent ? visitor : member).leavePage(),
      // After a clock's jump no app can tell such a request from one of long ago.
      setClock: (errorMs) => void (judge.mayStillLand() || phone.setClock(errorMs)),
    };
    // Two strikes merge into one passage; if both set the same field, the later one wins. With
    // none the request travels unhindered.
    return Object.assign({}, ...strikes.map((name) => STRIKES[name](reach)));
  }

  // Time passes even when there is nothing to see, which keeps the waiting loops moving. The
  // conditions are tested after the pause, because the phone may have changed hands during it.
  async function glanceOf(who: typeof member, isDone = () => false): Promise<void> {
    await clock.sleep(GLANCE_MS);
    const seen = phone.seen();
    if (seen && !isDone() && isLent === (who === visitor)) who.glance(seen);
  }

  const isShown = () => judge.wasToldOfSuccess(buyer) || member.doneOrderId() !== undefined || hasReadDashboard;

  // An errand left unpaid ends at the sight of the page, one with a receipt as soon as an order is
  // paid, and one marked `told` only when success was shown.
  function isContent(): boolean {
    if (errand.leaves === 'unpaid') return hasSeenPage;
    return isShown() || (errand.leaves === 'with a receipt' && judge.paidOrders(buyer).length > 0);
  }

  /** The service keeps no unpaid order for long. */
  function returnFor(next: Errand): void {
    note(`is back for ${next.productId}, and the app ${next.app}`);
    isAway = false;
    errand = next;
    [hasSeenPage, hasReadDashboard] = [false, false];
    for (const { orderId, paidAt } of shop.orders(buyer)) if (paidAt === null) shop.forget(orderId);
    scene.renewPlan(buyer);
    judge.errandBegins(buyer);
    member = sendMember(next);
    if (next.app !== 'looks back in vain') return;
    // For the length of one glance the order lookups are dropped, so an app that asks at once
    // learns nothing, while later lookups get through.
    const endsAt = clock.now() + GLANCE_MS;
    service.faults.set('GET /api/v1/payment-orders/*', { transport: 'drop', when: () => clock.now() < endsAt });
  }

  async function stayAwayUntil(next: Errand): Promise<void> {
    isAway = true;
    // One millisecond early, so that the new errand, member and judge's state are in place when
    // the app starts or comes to the front at `awayMs`.
    clock.setTimer(() => returnFor(next), next.awayMs - 1);
    if (next.app !== 'ran on') phone.kill(next.awayMs);
    const leave = () => phone.whenRunning().then(() => phone.leaveFor(next.awayMs));
    await Promise.all([next.app === 'ran on' && leave(), clock.sleep(next.awayMs)]);
  }

  async function runErrand(): Promise<void> {
    const startedAt = clock.now();
    endBefore = memberships.of(buyer).validUntil ?? 0;
    if (errand.productId === 'TRAFFIC_RESET') memberships.useUpQuota(buyer);
    // Goes on while the guest has the phone, even if the buyer is content; barring an offence, an
    // errand ends with the buyer signed in.
    while (judge.offences.length === 0 && (isLent || !isContent())) {
      if (clock.now() - startedAt > LONGEST_PURCHASE_MS) throw new Error('the member never gets what he wants');
      await glanceOf(member, isContent);
    }
    const doneOrderId = member.doneOrderId();
    if (doneOrderId) judge.listedAsDone(doneOrderId);
    expect(judge.offences).toEqual([]);
  }

  async function story(): Promise<void> {
    await phone.begin(buyer);
    await runErrand();
    for (const next of errands.slice(1)) {
      await stayAwayUntil(next);
      await runErrand();
    }
    isBuying = false;
    expect(judge.paidOrders(buyer).map(({ stage }) => stage)).toEqual(['applied']);

    note('the faults end');
    phone.setClock(0);
    const audit = { scene, phone, judge, buyer, productId: errand.productId };
    await expectRest(audit);
    await expectOrderDone(audit);
    if (opensDashboard || hasReadDashboard) await expectDashboard(audit, endBefore);
    expect(judge.offences).toEqual([]);
  }

  const toldTrail = () =>
    trail
      .slice(-LONGEST_TRAIL)
      .map(([at, text]) => `${isoTime(at).slice(14, 23)} ${text}`)
      .join('\n');

  try {
    await clock.run(story());
    if (options.seed) printTrail(options.seed, toldTrail());
    return routes;
  } catch (error) {
    throw new Error(`${JSON.stringify(errands)}\n${String(error)}\n\n${toldTrail()}`);
  } finally {
    // The scene serves many plays, so faults left over here, even after a failure, could strike
    // the next one.
    service.faults.clear();
  }
}
