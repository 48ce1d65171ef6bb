/**
 * Buys a plan and a traffic reset while the network fails and the app dies, and asks the service's books
 * whether the member paid once, never lost sight of his order and read nothing untrue about it. Each request meets
 * each fault, and so does each lookup and re-send that this brings about. Members who come back follow, then seeded mixes.
 *
 *   DRILL_ALL=1 DRILL_SEEDS=1-20000 npx jest drill/purchase        a long run
 *   DRILL_SEEDS=17 DRILL_LOG=1 npx jest drill/purchase -t mixes    one seed again, with the app's log
 */
import { URL, URLSearchParams } from 'node:url';
import { TextDecoder } from 'node:util';
import { DAY, HOUR } from '@/tools/service/world';
import { seededRandom } from '../random';
import { playErrands, playPurchase, type Fate } from './play';
import { createScene, type Errand, type Purchase, type Scene } from './scene';
import { EVENTS, FAULTS, REFUSALS, type StrikeName } from './strikes';

const namesOf = (strikes: object) => Object.keys(strikes) as [StrikeName, ...StrikeName[]];
const [firstSeed = 1, lastSeed = firstSeed] = (process.env['DRILL_SEEDS'] ?? '1-150').split('-').map(Number);
const SEEDS_A_TEST = 50;

const PURCHASES = [
  { productId: 'MONTHLY', hasWebView: true, applyMs: 0, isHasty: true },
  { productId: 'MONTHLY', hasWebView: false, applyMs: 12_000, isHasty: false },
  { productId: 'TRAFFIC_RESET', hasWebView: true, applyMs: 12_000, isHasty: false },
  { productId: 'TRAFFIC_RESET', hasWebView: false, applyMs: 0, isHasty: true },
] as const satisfies Purchase[];

const isCreate = (route: string) => route === 'POST payment-orders';
const isAboutAnOrder = (route: string) => /payment-orders(\/|$)/.test(route) && route !== 'GET payment-orders';

/** The numbers of the lookups and re-sends that follow a strike, and that the clean purchase did without. */
function broughtAbout(routes: string[], struck: number, clean: string[]): number[] {
  const count = (all: string[], route: string) => all.filter((one) => one === route).length;
  return [...new Set(routes.filter(isAboutAnOrder))].flatMap((route) =>
    routes
      .flatMap((one, number) => (one === route && number > struck ? [number] : []))
      .slice(0, Math.max(0, count(routes, route) - count(clean, route))),
  );
}

const only =
  (strikes: Record<number, StrikeName>): Fate =>
  (number) =>
    strikes[number] ? [strikes[number]] : [];

// The phone's own forms of these, and a stack for every text that is no JSON, would take most of the drill's time.
beforeAll(async () => {
  Object.assign(globalThis, { URL, URLSearchParams, TextDecoder });
  // Packages read the stack while they load, which they do in the first purchase.
  await playPurchase(createScene(), PURCHASES[0], only({}));
  if (!process.env['DRILL_LOG']) Error.stackTraceLimit = 0;
});

describe.each(PURCHASES)('$productId, web view: $hasWebView', (purchase) => {
  // The patient members, whose orders are applied late, poll so often that they would double the time.
  const secondFaults = purchase.isHasty || process.env['DRILL_ALL'] ? namesOf(FAULTS) : [];

  test.each(namesOf(FAULTS))('each request %s', async (first) => {
    const scene = createScene();
    const clean = await playPurchase(scene, purchase, only({}));
    expect(clean.filter((route) => route === 'POST payment-orders')).toHaveLength(1);
    for (const struck of clean.keys()) {
      const routes = await playPurchase(scene, purchase, only({ [struck]: first }));
      for (const next of broughtAbout(routes, struck, clean)) {
        for (const second of secondFaults) {
          await playPurchase(scene, purchase, only({ [struck]: first, [next]: second }), { opensDashboard: false });
        }
      }
    }
  });
});

test.each(PURCHASES)('a member who left $productId (web view: $hasWebView) comes back after weeks', async (purchase) => {
  const scene = createScene();
  const others = purchase.productId === 'MONTHLY' ? (['YEARLY', 'TRAFFIC_RESET'] as const) : (['MONTHLY'] as const);
  for (const leaves of ['with a receipt', 'unpaid', 'told'] as const) {
    for (const app of ['ran on', 'starts anew', 'looks back in vain'] as const) {
      for (const productId of [purchase.productId, ...others]) {
        const first: Errand = { ...purchase, awayMs: 0, app, leaves };
        const second: Errand = { ...purchase, productId, awayMs: 40 * DAY, app, leaves: 'told' };
        await playErrands(scene, [first, second], only({}), { opensDashboard: false });
      }
    }
  }
});

test.each(namesOf(REFUSALS))('an order that is %s leaves no doubt behind', async (refusal) => {
  const scene = createScene();
  for (const purchase of PURCHASES) {
    let isRefused = false;
    const fate: Fate = (_, route) => (isCreate(route) && !isRefused ? ((isRefused = true), [refusal]) : []);
    await playPurchase(scene, purchase, fate, { opensDashboard: false });
  }
});

function playMix(scene: Scene, seed: number): Promise<unknown> {
  const { next, pick } = seededRandom(seed);
  const hasWebView = pick([true, false]);
  const errand = (leaves: Errand['leaves']): Errand => ({
    productId: pick(['MONTHLY', 'TRAFFIC_RESET', 'YEARLY']),
    hasWebView,
    applyMs: pick([0, 4_000, 20_000, 150_000]),
    isHasty: pick([true, true, false]),
    awayMs: pick([3 * HOUR, 5 * DAY, 100 * DAY]),
    app: pick(['ran on', 'starts anew', 'looks back in vain']),
    leaves,
  });
  const earlier = Array.from({ length: pick([0, 0, 1, 2]) }, () => errand(pick(['told', 'with a receipt', 'unpaid'])));
  const [first = errand('told'), ...rest] = earlier;
  const errands = [first, ...rest, ...(earlier.length > 0 ? [errand('told')] : [])] as const;
  let left = pick([3, 6, 12]);
  const fate: Fate = (_, route) => {
    // The search for an origin is no part of a purchase, and would shift the draws of what follows.
    if (route.endsWith('version-check')) return [];
    if (left === 0 || next() > (isAboutAnOrder(route) ? 0.6 : 0.1)) return [];
    left -= 1;
    const [fault, event] = [pick(namesOf(isCreate(route) && next() < 0.4 ? REFUSALS : FAULTS)), pick(namesOf(EVENTS))];
    return pick([[fault], [fault], [event], [fault, event]]);
  };
  return playErrands(scene, errands, fate, { seed });
}

const batches = Array.from({ length: Math.ceil((lastSeed - firstSeed + 1) / SEEDS_A_TEST) }, (_, index) => {
  const from = firstSeed + index * SEEDS_A_TEST;
  return [from, Math.min(lastSeed, from + SEEDS_A_TEST - 1)] as const;
});

test.each(batches)('mixes of faults, trips and another member: seeds %d to %d', async (from, to) => {
  const scene = createScene();
  for (let seed = from; seed <= to; seed += 1) {
    await playMix(scene, seed).catch((error: unknown) => {
      throw new Error(`DRILL_SEEDS=${seed} plays this again.\n${String(error)}`);
    });
  }
});
