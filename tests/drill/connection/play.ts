import { changeAppState, currentAppState } from '@/tests/platform/app-state';
import { changeNetwork } from '@/tests/platform/network-state';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { judgeEverySecond, whyStillLost } from './judge';
import { makeMove } from './moves';
import { startPhone, type Phone } from './phone';
import type { Random } from '../random';
import { pass, passGap, setStage } from '../stage';

const ROUNDS = 3;
const MOVES_A_ROUND = 20;
/** Every call that was made slow has ended by then, and every retry after it. */
const SETTLE_MS = 200_000;

const isUp = ({ engine }: Phone) => engine.state().status === 'connected';

function screenOf(phone: Phone) {
  const screen = phone.screen();
  if (!screen) throw new Error('nobody could sign in');
  return screen;
}

/** How slow things are in a round before any fault. */
function setPace({ service, engine }: Phone, { pick }: Random): string {
  const pace = {
    lifeMs: pick([62_000, 1_800_000]),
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
  service.faults.clear();
  service.state.tickets.denyingNodes.clear();
  service.state.tickets.terms.lifeMs = 1_800_000;
  membership.usedBytes = 0;
  engine.reset();
  engine.connections('ok');
  changeNetwork({ isConnected: true, type: 'wifi' });
  if (currentAppState() !== 'active') changeAppState('active');
}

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

/** Whatever it has been through, a tunnel that is up still follows the network. */
async function expectSupervision(phone: Phone): Promise<void> {
  const { opens } = phone.engine.state();
  changeNetwork({ type: 'cellular' });
  await pass(5_000);
  expect({ hasFollowedNetwork: phone.engine.state().opens > opens }).toEqual({ hasFollowedNetwork: true });
}

async function expectFreshConnect(phone: Phone): Promise<void> {
  const { actions } = screenOf(phone);
  await Promise.all([actions.close.handleUserDisconnect(), pass(1_000)]);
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
      // A connect would cover up whatever the stop has left behind.
      if (move > MOVES_A_ROUND / 2 && phone.isMeantDown()) break;
    }

    note('the faults end');
    endFaults(phone);
    await pass(SETTLE_MS);
    expect(offences).toEqual([]);
    if (phone.isMeantDown()) expect({ isUpAfterStop: isUp(phone) }).toEqual({ isUpAfterStop: false });
    if (phone.isLost()) expect(whyStillLost()).toEqual(expect.any(String));
    if (!phone.screen()) await Promise.all([phone.signIn(), pass(5_000)]);
    expectTruthAtRest(phone);
    if (isUp(phone)) await expectSupervision(phone);
  }

  await expectFreshConnect(phone);
  expect([isUp(phone), phone.engine.renewWakeAt()]).toEqual([false, null]);
  phone.unmount();
  await pass(30_000);
  expect([timers.left(), phone.engine.timerWindows()]).toEqual([[], []]);
}
