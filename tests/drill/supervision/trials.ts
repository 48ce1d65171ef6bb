/*
 * Puts a calm phone through one disturbance, picked at random, and demands a working tunnel
 * afterwards. standTrial first makes sure that a supervised tunnel is up, then runs the trial and
 * compares engine, supervisor, screen and backend. A trial moves the clock itself and must lift
 * what would keep the tunnel down, such as a fault on the ticket route. Some also check a state
 * halfway, which the end would no longer show.
 */
import { changeAppState } from '@/tests/platform/app-state';
import { changeNetwork } from '@/tests/platform/network-state';
import type { Fault } from '@/tools/service/faults';
import { ROUTES } from '@/tools/service/plain';
import { reconnectManager } from '@/utils/reconnect-manager';
import { isUp } from './judge';
import { connect, stop, tellOfPortal } from './moves';
import type { Phone } from './phone';
import { choose } from '../moves';
import type { Random } from '../random';
import { pass } from '../stage';

const SHORT_TICKET_MS = 60_000;
const LONG_UPTIME_MS = 40 * 60_000;
const HEARTBEAT_MS = 300_000;
const RENEWAL_MS = 15_000;

/** How the ticket route answers while a network is only coming back. */
const PIECES: readonly [Fault, ...Fault[]] = [{ status: 503 }, { transport: 'reset' }, { transport: 'stall' }];

const goTo = (type: string) => changeNetwork({ type, isConnected: true });

type Trial = (phone: Phone, random: Random) => Promise<unknown>;

/** One thing that goes wrong in a calm world. Afterwards a tunnel must be up that carries. */
const TRIALS: Record<string, Trial> = {
  async 'the second of two networks is dead'({ engine }, { next }) {
    // While the native service calls the tunnel healthy, the app believes it.
    engine.aliveBeat('no-mtu');
    // Lets the changed beat take effect before the tunnel dies.
    await pass(35_000);
    goTo('cellular');
    await pass(next() * 3_000);
    // The kill falls between the two changes, so the way back to wifi meets a tunnel that no
    // longer carries.
    engine.killTunnels(1);
    goTo('wifi');
    await pass(60_000);
  },

  async 'the network changes during a slow reconnect'({ engine }, { next, pick }) {
    engine.stopTunnel('crashed');
    // Only the next open is slow. The second change follows 0.3 to 6.3 s after the first, and so
    // can land while that open is still under way.
    engine.playNext('boxOpen', { delayMs: pick([6_000, 12_000, 25_000]) });
    goTo('cellular');
    // Right after the tunnel's end the phone would tell of neither change.
    await pass(300 + next() * 6_000);
    goTo('wifi');
    await pass(60_000);
  },

  async 'the network changes while a reconnect closes the tunnel'({ engine }, { next }) {
    engine.playNext('boxClose', { delayMs: 5_000 });
    reconnectManager.requestDnsDeathReconnect();
    // The close takes 5 s and the change comes 1 to 6 s after the request, so it mostly falls into
    // the close.
    await pass(1_000 + next() * 5_000);
    goTo('cellular');
    await pass(60_000);
    // The reconnect may have needed no close.
    engine.reset();
  },

  async 'the end of a login page is not told'(phone, random) {
    tellOfPortal(phone, random.pick(['pause_request', 'portal_confirmed']));
    await pass(5_000);
    phone.engine.stopTunnel();
    await pass(5_000);
    // Neither a resume nor a cleared page was told, so the user's tap alone has to bring the
    // tunnel back.
    connect(phone, random);
    await pass(20_000);
  },

  async 'the user logs in on a login page in another app'(phone, { next, pick }) {
    const { engine, service } = phone;
    if (next() < 0.5) {
      // The page is often found out by a reconnect.
      engine.stopTunnel('crashed');
      goTo('cellular');
      await pass(next() * 4_000);
    }
    tellOfPortal(phone, 'pause_request');
    await pass(5_000);
    changeAppState('background');
    await pass(next() * pick([60_000, 600_000]));
    const isGivenUp = next() < 0.3;
    // Set before the app hears of the page's end, so that its first attempts meet the broken
    // route. The function returned lifts the fault again.
    const comeBack = service.faults.set(ROUTES.ticket, pick(PIECES));
    tellOfPortal(phone, isGivenUp ? 'resume_giveup' : 'resume_request');
    await pass(next() * pick([2_000, 30_000]));
    // In half of the cases the route recovers before the user returns. The later call then comes a
    // second time, and makes sure that no case keeps the fault.
    if (next() < 0.5) comeBack();
    changeAppState('active');
    await pass(next() * 10_000);
    comeBack();
    await pass(60_000);
  },

  async 'the tunnel dies in a pocket'({ engine }, { next, pick }) {
    engine.aliveBeat('no-mtu');
    changeAppState('background');
    await pass(35_000 + next() * 600_000);
    choose(pick(['dead', 'crashed']), (end) => (end === 'dead' ? engine.killTunnels(1) : engine.stopTunnel(end)));
    goTo('cellular');
    await pass(60_000);
    // Checked before the app comes to the front, because the return could itself start the repair
    // and hide that none happened in the background.
    expect({ carriesInPocket: engine.way()?.carries }).toEqual({ carriesInPocket: true });
    changeAppState('active');
    await pass(60_000);
  },

  // The beat is still the healthy one that calmDown has set, so the app must find the dead server
  // by other means. It gets three minutes for that, where most trials allow one.
  async 'the server is dead, and the native service calls itself healthy'({ engine, plain }) {
    const node = plain.nodes.at(engine.way()?.nodeAddress ?? '');
    // An address that the service prefers is the way to all VLESS rows, and none would be left.
    if (node) engine.killNodes(node.ip);
    changeAppState('background');
    await pass(10_000);
    changeAppState('active');
    await pass(180_000);
  },

  async "another app's VPN has the phone, until the user taps"(phone, random) {
    const { engine } = phone;
    changeAppState('background');
    engine.stopTunnel('revoked');
    // Opens are counted rather than the state compared, so that even a tunnel opened only briefly
    // between two looks is noticed. The count is taken after the stop and before the first look.
    const { opens } = engine.state();
    for (let look = 0; look < 3; look += 1) {
      changeAppState('active');
      await pass(random.next() * 20_000);
      changeAppState('background');
      goTo(random.pick(['wifi', 'cellular']));
      await pass(random.next() * 20_000);
    }
    expect({ hasTakenPhone: engine.state().opens > opens }).toEqual({ hasTakenPhone: false });
    changeAppState('active');
    await pass(5_000);
    connect(phone, random);
    await pass(20_000);
  },

  async 'the user leaves a login page unanswered, and then its network'(phone, { next, pick }) {
    tellOfPortal(phone, 'pause_request');
    await pass(5_000);
    tellOfPortal(phone, 'resume_giveup');
    const comeBack = phone.service.faults.set(ROUTES.ticket, pick(PIECES));
    goTo('cellular');
    await pass(next() * 60_000);
    // The route works again before wifi returns, and nobody taps: the app has to reconnect by
    // itself.
    comeBack();
    goTo('wifi');
    await pass(60_000);
  },

  async 'the user leaves the app during a reconnect'({ engine }, { next, pick }) {
    engine.stopTunnel('crashed');
    // Two opens fail in a row, so the reconnect needs at least a third, and the user leaves 1 to 5
    // s after the change of network.
    engine.playNext('boxOpen', { fails: 'sing_box_dial_error' }, { fails: 'sing_box_dial_error' });
    goTo('cellular');
    await pass(1_000 + next() * 4_000);
    changeAppState('background');
    await pass(next() * pick([60_000, 600_000]));
    changeAppState('active');
    await pass(60_000);
  },

  async 'tickets are short for a long time'({ service, plain, user }) {
    // A daily allowance does not last so long.
    user.dailyTrafficMb = 0;
    const beats = service.received(ROUTES.heartbeat).length;
    // Neither this nor the allowance is put back here. setPace sets the lifetime anew if another
    // round follows.
    plain.tickets.terms.lifeMs = SHORT_TICKET_MS;
    // The present ticket is a long one.
    reconnectManager.requestDnsDeathReconnect();
    await pass(LONG_UPTIME_MS);
    const since = service.received(ROUTES.heartbeat).length - beats;
    // 40 minutes at one heartbeat in 300 s make 8, so renewing a ticket every minute or so must
    // not keep the heartbeats from going out.
    expect({ heartbeats: since >= Math.floor(LONG_UPTIME_MS / HEARTBEAT_MS) }).toEqual({ heartbeats: true });
  },

  async 'the system ends the tunnel'(phone, random) {
    phone.engine.stopTunnel(random.pick(['revoked', 'crashed']));
    await pass(10_000);
    // The screen must have noticed the end before the tap, as connect is not offered while it
    // shows a connection.
    expect({ shownAfterItsEnd: phone.screen()?.store.get().isVpnConnected }).toEqual({ shownAfterItsEnd: false });
    connect(phone, random);
    await pass(10_000);
  },
};

export async function standTrial(phone: Phone, random: Random, note: (text: string) => unknown): Promise<void> {
  const [name, trial] = random.pick(Object.entries(TRIALS) as [[string, Trial], ...[string, Trial][]]);
  if (!isUp(phone) || reconnectManager.state !== 'connected') {
    // The stop comes first because connect is offered only on a disconnected screen. If the phone
    // is down already, the stop does nothing.
    stop(phone, random);
    await pass(10_000);
    connect(phone, random);
    await pass(20_000);
  }
  note(`trial: ${name}`);
  await trial(phone, random);
  // A ticket may just have run out.
  for (let waitedMs = 0; waitedMs < RENEWAL_MS && !phone.engine.way()?.carries; waitedMs += 1_000) await pass(1_000);
  // The trial's name is among the facts so that a failed comparison shows it. One place means that
  // the backend counts the phone on exactly one row: 0 would be a lost presence, 2 one left over
  // from an earlier node.
  const facts = {
    trial: name,
    carries: phone.engine.way()?.carries,
    supervisor: reconnectManager.state,
    isShown: phone.screen()?.store.get().isVpnConnected,
    places: phone.presentOn().length,
  };
  expect(facts).toEqual({ trial: name, carries: true, supervisor: 'connected', isShown: true, places: 1 });
}
