/**
 * Buys a plan and a traffic reset while the network fails and the app dies, and asks the service's books
 * whether the member paid once and never lost sight of his order. Each request meets each fault,
 * and so does each lookup and re-send that this brings about; seeded mixes follow.
 *
 *   DRILL_ALL=1 DRILL_SEEDS=1-20000 npx jest drill/purchase        a long run
 *   DRILL_SEEDS=17 DRILL_LOG=1 npx jest drill/purchase -t mixes    one seed again, with the app's log
 */
import { URL, URLSearchParams } from 'node:url';
import { TextDecoder } from 'node:util';
import { seededRandom } from '../random';
import { playPurchase, type Fate } from './play';
import { createScene, type Purchase, type Scene } from './scene';
import { EVENTS, FAULTS, type StrikeName } from './strikes';

const namesOf = (strikes: object) => Object.keys(strikes) as [StrikeName, ...StrikeName[]];
const [firstSeed = 1, lastSeed = firstSeed] = (process.env['DRILL_SEEDS'] ?? '1-150').split('-').map(Number);
const SEEDS_A_TEST = 50;

jest.setTimeout(120_000);

const PURCHASES = [
  { productId: 'MONTHLY', hasWebView: true, applyMs: 0, isHasty: true },
  { productId: 'MONTHLY', hasWebView: false, applyMs: 12_000, isHasty: false },
  { productId: 'TRAFFIC_RESET', hasWebView: true, applyMs: 12_000, isHasty: false },
  { productId: 'TRAFFIC_RESET', hasWebView: false, applyMs: 0, isHasty: true },
] as const satisfies Purchase[];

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

function playMix(scene: Scene, seed: number): Promise<unknown> {
  const { next, pick } = seededRandom(seed);
  const purchase: Purchase = {
    productId: pick(['MONTHLY', 'TRAFFIC_RESET']),
    hasWebView: pick([true, false]),
    applyMs: pick([0, 4_000, 20_000, 150_000]),
    isHasty: pick([true, true, false]),
  };
  let left = pick([3, 6, 12]);
  const fate: Fate = (_, route) => {
    if (left === 0 || next() > (isAboutAnOrder(route) ? 0.6 : 0.1)) return [];
    left -= 1;
    const [fault, event] = [pick(namesOf(FAULTS)), pick(namesOf(EVENTS))];
    return pick([[fault], [fault], [event], [fault, event]]);
  };
  return playPurchase(scene, purchase, fate, { seed });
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
