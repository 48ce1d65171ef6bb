/*
 * Plays one seeded schedule in rounds: a pace is set, moves follow with gaps between them, the
 * phone may be left alone in some lasting trouble, then all faults end and things settle. After
 * that the screen must agree with the engine, and a tunnel that is up must survive further losses
 * of network and service. The phone and the judge write to one list of offences, which is checked
 * after each move and again at rest. A fresh connect and an unmount that leaves no timers close
 * the run.
 */
import { changeAppState, currentAppState } from '@/tests/platform/app-state';
import { changeNetwork, currentNetwork } from '@/tests/platform/network-state';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { judgeEverySecond, whyStillLost } from './judge';
import { cancelComing, goOffline, makeMove, makeTrouble } from './moves';
import { startPhone, type Phone } from './phone';
import type { Random } from '../random';
import { pass, passGap, setStage } from '../stage';

const ROUNDS = 3;
/**
 * A round may be shorter: from its twelfth move on (`move` 11 > 20 / 2) it stops once the member's
 * wish has ended.
 */
const MOVES_A_ROUND = 20;
/** Every call that was made slow has ended by then, and every retry after it. */
const SETTLE_MS = 200_000;
/** Ten seconds once all is well, and the time of an open. */
const FLOWS_AGAIN_MS = 11_000;
/**
 * Serves as the life of a ticket and as the length of an outage that such a ticket cannot outlast.
 */
const SHORT_LIFE_MS = 62_000;
/** How long the service is out of reach, and how soon after its return there is traffic again. */
const DEAD_SPOT = { lastsMs: 20_000, backInMs: 30_000 };
const OUTAGE = { lastsMs: 240_000, backInMs: 310_000 };

/**
 * Asks the engine and not the screen, so that the two can be held against each other.
 */
const isUp = ({ engine }: Phone) => engine.state().status === 'connected';

function screenOf(phone: Phone) {
  const screen = phone.screen();
  if (!screen) throw new Error('nobody could sign in');
  return screen;
}

/** How slow things are in a round before any fault. */
function setPace({ service, engine }: Phone, { pick }: Random): string {
  // The 1 stands twice among the open times, which gives a quick open two of the four places.
  const pace = {
    lifeMs: pick([SHORT_LIFE_MS, 1_800_000]),
    ticketMs: pick([1, 600, 2_500]),
    profileMs: pick([1, 300, 1_500]),
    openMs: pick([1, 1, 1_000, 14_000]),
  };
  service.state.tickets.terms.lifeMs = pace.lifeMs;
  service.faults.set(TICKET_ROUTE, { delayMs: pace.ticketMs });
  engine.play('setProfile', { delayMs: pace.profileMs });
  engine.play('boxOpen', { delayMs: pace.openMs });
  engine.play('boxClose', { delayMs: pace.profileMs });
  return JSON.stringify(pace);
}

function endFaults({ service, engine, membership }: Phone): void {
  // Has to come first, or a late fault could land after the cleaning. It also cancels the work
  // that would have ended an outage, so the service and the network are restored by hand below.
  cancelComing();
  service.faults.clear();
  service.state.tickets.denyingNodes.clear();
  service.state.tickets.terms.lifeMs = 1_800_000;
  membership.usedBytes = 0;
  engine.reset();
  engine.connections('ok');
  engine.killTunnels(0);
  changeNetwork({ isConnected: true, type: 'wifi' });
  // Last, so that the app wakes to a service and a network that already work.
  if (currentAppState() !== 'active') changeAppState('active');
}

/**
 * Holds only after the settling time: no rebuild, switch or refresh may still be under way,
 * whether the tunnel is up or down.
 */
function expectTruthAtRest(phone: Phone): void {
  const { store, rebuild, actions } = screenOf(phone);
  expect(store.get()).toMatchObject({
    isVpnConnected: isUp(phone),
    reconnectState: expect.stringMatching(/^(idle|connected)$/),
    running: null,
    memberSwitchTarget: null,
    pendingTarget: null,
    rtRefreshing: false,
  });
  expect([rebuild.running(), actions.switch.isSwitchRequested(), phone.engine.timerWindows()]).toEqual([
    null,
    false,
    [],
  ]);
}

/** Whatever it has been through, a tunnel that is up is still looked after, in the hand and in the pocket. */
async function expectSupervision(phone: Phone, appState: string): Promise<void> {
  const { engine, service } = phone;
  async function expectTraffic(after: string): Promise<void> {
    await pass(FLOWS_AGAIN_MS);
    // `appState` and `after` stand on both sides just to be named when this fails.
    expect({ appState, after, carries: engine.way()?.carries }).toEqual({ appState, after, carries: true });
  }
  changeAppState(appState);
  // Set before the tunnels die, so that a ticket fetched for the next one is short and runs out in
  // the outage below.
  service.state.tickets.terms.lifeMs = SHORT_LIFE_MS;
  engine.killTunnels();
  changeNetwork({ type: 'cellular' });
  await expectTraffic('a change of network that the tunnel did not survive');

  const comeBack = goOffline(phone);
  await pass(SHORT_LIFE_MS);
  // No renewal shall cover up what is not made up for below.
  service.state.tickets.terms.lifeMs = 1_800_000;
  // Laid before the network returns, to meet the first ticket request after it. The app has to try
  // again by itself within the 11 seconds.
  service.faults.set(TICKET_ROUTE, { transport: 'reset', times: 1 });
  comeBack();
  await expectTraffic('a time without a network in which the ticket ended');

  for (const { lastsMs, backInMs } of [DEAD_SPOT, OUTAGE]) {
    service.faults.set('/api/*', { transport: 'refused' });
    engine.killTunnels();
    // Takes whichever kind is not in use, so that both passes are a real change.
    changeNetwork({ type: currentNetwork().type === 'wifi' ? 'cellular' : 'wifi' });
    await pass(lastsMs);
    service.faults.clear();
    // `expectTraffic` waits the remaining 11 seconds itself: 19 + 11 make the 30 of the dead spot,
    // 299 + 11 the 310 of the outage. `backInMs` must therefore not be below `FLOWS_AGAIN_MS`.
    await pass(backInMs - FLOWS_AGAIN_MS);
    await expectTraffic(`${lastsMs} ms without the service, on the way to another network`);
  }
  changeAppState('active');
}

async function expectFreshConnect(phone: Phone): Promise<void> {
  const { actions } = screenOf(phone);
  // Time moves on while the stop runs, as it may wait for timers that stand still without `pass`.
  await Promise.all([actions.close.handleUserDisconnect(), pass(1_000)]);
  // The handler is called directly here, past the `connect` move that would have noted the tap;
  // without it the open would look unwanted.
  phone.wish.tap();
  actions.connect.handleKeloConnect();
  await pass(5_000);
  expect(isUp(phone)).toBe(true);
  expectTruthAtRest(phone);
  await Promise.all([actions.close.handleUserDisconnect(), pass(1_000)]);
}

/** One seeded schedule of taps and faults. */
export async function playSeed(seed: number, trail: string[]): Promise<void> {
  const { random, timers, offences, note } = setStage(seed, trail);
  const phone = startPhone(offences);
  judgeEverySecond(phone, offences);
  phone.engine.connections('ok');
  await Promise.all([phone.signIn(), pass(5_000)]);
  for (let round = 0; round < ROUNDS; round++) {
    note(`a round begins ${setPace(phone, random)}`);
    for (let move = 0; move < MOVES_A_ROUND; move++) {
      note(makeMove(phone, random));
      await passGap(random, () => Boolean(phone.screen()?.rebuild.running()));
      // Checked after each move, so that the trail ends close to the one that did the harm.
      expect(offences).toEqual([]);
      // A connect would cover up whatever the stop has left behind.
      if (move > MOVES_A_ROUND / 2 && phone.wish.endedBy() !== null) break;
    }
    // Two of the four places are 0, which skips the trouble altogether.
    const aloneMinutes = random.pick([0, 0, 3, 12]);
    if (aloneMinutes > 0) {
      note(`left alone for ${aloneMinutes} min with ${makeTrouble(phone, random)}`);
      await pass(aloneMinutes * 60_000);
    }

    note('the faults end');
    endFaults(phone);
    await pass(SETTLE_MS);
    expect(offences).toEqual([]);
    // Not every tunnel that is down is right: one that the member ended must be down, but one that
    // was lost needs a reason that `whyStillLost` accepts.
    if (phone.wish.endedBy() !== null) expect({ isUpAfterStop: isUp(phone) }).toEqual({ isUpAfterStop: false });
    if (phone.wish.isLost()) expect(whyStillLost()).toEqual(expect.any(String));
    // A round may end signed out, and the checks below throw without a screen.
    if (!phone.screen()) await Promise.all([phone.signIn(), pass(5_000)]);
    expectTruthAtRest(phone);
    if (isUp(phone)) await expectSupervision(phone, random.pick(['active', 'background']));
  }

  await expectFreshConnect(phone);
  // After the last stop the engine may not keep a wake-up for a renewal either.
  expect([isUp(phone), phone.engine.renewWakeAt()]).toEqual([false, null]);
  phone.unmount();
  await pass(30_000);
  expect([timers.left(), phone.engine.timerWindows()]).toEqual([[], []]);
}
