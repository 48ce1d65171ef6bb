/*
 * Plays one seed from the first sign-in until the phone is switched off. Each round sets a pace,
 * throws moves at the phone, ends the faults, checks the state at rest and then stands one trial.
 * The engine and the judge write into the same list of offences, which must be empty when a round
 * has calmed down. A last stop, connect and stop show that the phone still obeys, and nothing may
 * be left running.
 */
import { inspect } from 'node:util';
import { changeAppState, currentAppState } from '@/tests/platform/app-state';
import { changeNetwork } from '@/tests/platform/network-state';
import { ROUTES } from '@/tools/service/plain';
import { captivePortalState } from '@/utils/captive-portal';
import { logApp } from '@/utils/logger';
import { expectHeartbeats, expectTruthAtRest, isUp, judgeEverySecond } from './judge';
import { connect, isAtWork, makeMove, stop, tellOfPortal } from './moves';
import { startPhone, type Phone, type Screen } from './phone';
import { standTrial } from './trials';
import type { Random } from '../random';
import { pass, passGap, setStage } from '../stage';

const ROUNDS = 3;
const MOVES_A_ROUND = 20;
/** Every call that was made slow has ended by then, so has the longest episode, and a heartbeat has gone out. */
const SETTLE_MS = 280_000;

async function screenOf(phone: Phone): Promise<Screen> {
  // The sign-in and the clock have to run side by side: awaited alone, the sign-in would wait for
  // timers that nobody advances.
  if (!phone.screen()) await Promise.all([phone.signIn(), pass(5_000)]);
  const screen = phone.screen();
  if (!screen) throw new Error('nobody could sign in');
  return screen;
}

/** How slow things are in a round before any fault. */
function setPace({ service, plain, engine }: Phone, { pick }: Random): string {
  // Repeated values are weights: tickets live only 45 s in one round of three, and half of the
  // rounds open the tunnel without a noticeable delay.
  const pace = {
    lifeMs: pick([45_000, 3_600_000, 3_600_000]),
    ticketMs: pick([1, 600, 2_500]),
    profileMs: pick([1, 300, 1_500]),
    openMs: pick([1, 1, 1_000, 6_000]),
  };
  plain.tickets.terms.lifeMs = pace.lifeMs;
  service.faults.set(ROUTES.ticket, { delayMs: pace.ticketMs, after: true });
  engine.play('setProfile', { delayMs: pace.profileMs });
  engine.play('boxOpen', { delayMs: pace.openMs });
  engine.play('boxClose', { delayMs: pace.profileMs });
  return JSON.stringify(pace);
}

async function calmDown(phone: Phone): Promise<void> {
  const { service, engine, user } = phone;
  service.faults.clear();
  user.usedTrafficMb = 0;
  engine.reset();
  // Without an address no node stays dead, and a count of 0 does the same for the tunnels.
  engine.killNodes();
  engine.killTunnels(0);
  engine.aliveBeat('healthy');
  changeNetwork({ isConnected: true, type: 'wifi' });
  if (currentAppState() !== 'active') changeAppState('active');
  await pass(30_000);
  // The phase is read only after the 30 s, since it may still change meanwhile. A paused app is
  // told to resume, any other that the page is gone.
  tellOfPortal(phone, captivePortalState.getPhase() === 'paused' ? 'resume_request' : 'portal_cleared');
  await pass(SETTLE_MS);
  // A short ticket may just be renewed.
  for (let waitedMs = 0; waitedMs < 5_000 && isAtWork(phone); waitedMs += 500) await pass(500);
}

async function expectFreshConnect(phone: Phone, random: Random): Promise<void> {
  // The first stop gives the connect a known start, and the last one leaves the phone down for the
  // final check of what remains.
  for (const move of [stop, connect, stop]) {
    move(phone, random);
    await pass(5_000);
    if (move === connect) expect({ isUpAfterConnect: isUp(phone) }).toEqual({ isUpAfterConnect: true });
    expectTruthAtRest(phone, await screenOf(phone));
  }
}

function expectNoSecretLogged({ plain, token, refreshToken }: Phone): void {
  // The limits are lifted because inspect would otherwise shorten long lists and strings, and a
  // secret in the part cut off would go unnoticed.
  const log = inspect(jest.mocked(logApp).mock.calls, { depth: 8, maxArrayLength: null, maxStringLength: null });
  const secrets = [token, refreshToken, ...plain.tickets.issued.map((ticket) => ticket.token)];
  expect(secrets.filter((secret) => log.includes(secret))).toEqual([]);
}

/** One seeded schedule of taps and faults. */
export async function playSeed(seed: number, trail: string[]): Promise<void> {
  // The stage comes first, so that the phone starts on the seed's clock and chance.
  const { random, timers, offences, note } = setStage(seed, trail);
  const phone = await startPhone(random.pick(['plain', 'plain', 'daily', 'basic']), offences);
  judgeEverySecond(phone, offences);
  await pass(5_000);
  for (let round = 0; round < ROUNDS; round++) {
    note(`a round begins ${setPace(phone, random)}`);
    // The break below needs an index above 10, so a round has at least twelve moves.
    for (let move = 0; move < MOVES_A_ROUND; move++) {
      note(makeMove(phone, random));
      await passGap(random, () => isAtWork(phone));
      // A connect would cover up whatever the stop has left behind.
      if (move > MOVES_A_ROUND / 2 && phone.isMeantDown()) break;
    }

    note('the faults end');
    // Counted before the calm, so that only its own heartbeats are judged. It lasts at least 30 +
    // 280 = 310 s, longer than the 300 s between two heartbeats.
    const beats = phone.service.received(ROUTES.heartbeat).length;
    await calmDown(phone);
    expect(offences).toEqual([]);
    expectTruthAtRest(phone, await screenOf(phone));
    expectHeartbeats(phone, phone.service.received(ROUTES.heartbeat).length - beats);
    await standTrial(phone, random, note);
  }

  note('a last connect');
  await expectFreshConnect(phone, random);
  phone.switchOff();
  // Gives the sign-out time to finish before leftover timers are counted.
  await pass(30_000);
  expect([timers.left(), phone.engine.timerWindows()]).toEqual([[], []]);
  expectNoSecretLogged(phone);
}
