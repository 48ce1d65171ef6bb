/*
 * Plays whole stories of a connection through the dashboard and demands the same ending of them
 * all. The table gives each flow its row, its preparation, its play, the number of later tunnels
 * and the exact toasts. The shared test connects, plays the flow, checks that screen and engine
 * agree on a working tunnel, then stops and signs out and looks for leftover timers and for
 * secrets in the log files. Simulated time moves only through `pass`, so work that waits for time
 * is run beside it in a `Promise.all`.
 */
import {
  FIRST_ROW,
  logged,
  MINUTE,
  moveTo,
  openPlainDashboard,
  pass,
  type PlainDashboard,
} from '@/tests/fixtures/plain-dashboard';
import { DNS_HEALTH_HOSTS, TCP_PROBE_TARGET_IP, VIDEO_SITE_URL } from '@/settings/preflight';
import { changeAppState } from '@/tests/platform/app-state';
import { contents } from '@/tests/platform/files';
import { native } from '@/tests/platform/native-modules';
import { denied, ROUTES } from '@/tools/service/plain';
import { auth } from '@/utils/account/auth';
import { CAPTIVE_ACTION_TAG } from '@/utils/captive-portal';
import { connectionManager } from '@/utils/connection-manager';
import { logApp, logger } from '@/utils/logger';
import { MERGED_VLESS_ID } from '@/utils/nodes/rows';
import { reconnectManager } from '@/utils/reconnect-manager';

jest.mock('@/platform/open-url', () => ({ openUrl: async () => undefined }));

const UNSTABLE = '網路不穩定，正在重新連線...';
const ROTATING = '正在輪替通道，會短暫重連';
const GIVEN_UP = '连接中断，请手动重连';
const CONNECT_FAILED = 'VPN 連線失敗，請稍後重試或切換節點';

const ROTATED_ROW = 204;
const REALITY_ROW = 205;
const TROJAN_FIRST = { forceProtocol: 'trojan', disabledTags: ['sk6-direct'], reason: 'test' };
const EGRESS = {
  urltestConfig: { toleranceMs: 50 },
  googleEgressTiers: { schemaVersion: 1, tiers: [{ kind: 'hysteria2', nodeId: 7 }] },
};

let screen: PlainDashboard;

const shownState = () => screen.store.get().reconnectState;
const portal = (action: string) => screen.engine.marker(CAPTIVE_ACTION_TAG, { action, state: 'confirmed_portal' });

/**
 * Looks once a second, and before the first step: with a limit of 5,000 there are at most five
 * steps. The last line turns a limit that ran out into a failed test.
 */
async function passUntil(isThere: () => boolean, limitMs: number): Promise<void> {
  for (let passedMs = 0; passedMs < limitMs && !isThere(); passedMs += 1_000) await pass(1_000);
  expect(isThere()).toBe(true);
}

function killTunnel(): void {
  screen.engine.aliveBeat('no-mtu');
  // One covers the first tunnel alone, so the one that replaces it works.
  screen.engine.killTunnels(1);
}

/** The tunnel dies while the app sleeps; only this native call, or a new tunnel, brings the traffic back. */
async function wakeToDeadTunnel(cure: 'requestTunnelRepair' | 'resetNetworkStack' | null, levels: string[]) {
  changeAppState('background');
  await pass(10_000);
  // The tunnel has to die while the app is in the background, so that the return is what finds it
  // dead.
  killTunnel();
  // The mocked call revives the tunnel and then answers true, since a comma expression gives its
  // last value. With no cure named, the native calls change nothing.
  if (cure) jest.spyOn(native.box ?? {}, cure).mockImplementation(async () => (screen.engine.killTunnels(0), true));
  changeAppState('active');
  await pass(MINUTE);
  // A level is logged when it is tried, and the next follows only if it did not help. A cure by
  // `resetNetworkStack` thus logs L0 and L1, and no cure at all goes on to L3.
  expect(logged('[ReconnectManager] resume repair').map(({ level }) => level)).toEqual(levels);
}

/** A check overtakes a re-emit whose open is slow. */
async function overtakeSlowReemit(): Promise<void> {
  screen.engine.playNext('boxOpen', { delayMs: 10_000 });
  // The re-emit may reject once it is overtaken; that is expected here and must not fail the test.
  reconnectManager.reemitProfileAndReload(TROJAN_FIRST).catch(() => undefined);
  await pass(500);
  // Half a second into an open of ten seconds, the change of network starts the check that
  // overtakes it.
  moveTo('cellular');
  await pass(500);
}

async function crashDuring(work: () => unknown): Promise<void> {
  // Of the ten seconds that the profile takes, five are still to come when this helper returns, so
  // the work goes on with a tunnel that has crashed under it.
  screen.engine.playNext('buildEngineProfile', { delayMs: 10_000 });
  void work();
  screen.engine.stopTunnel('crashed');
  await pass(5_000);
  expect(screen.store.get().isVpnConnected).toBe(false);
}

/**
 * Without a row the flow runs on the first one, and without toasts it must show none at all.
 */
interface Flow {
  row?: number;
  /**
   * Runs while the dashboard is being opened, before the first connect, so what it changes already
   * holds for that one.
   */
  prepare?(world: Pick<PlainDashboard, 'plain' | 'engine' | 'service'>): unknown;
  /** Begins half a minute after the connect, and ends with a working tunnel. */
  play(): Promise<unknown>;
  /** How many tunnels came up after the first. */
  reopens: number;
  /**
   * Compared whole: order, repeats and any extra toast count.
   */
  toasts?: string[];
}

const FLOWS: Record<string, Flow> = {
  'a rotation': {
    row: ROTATED_ROW,
    // The first connect is counted in `opens`, so more than one means that the rotation has
    // brought up its tunnel.
    play: () => passUntil(() => screen.engine.state().opens > 1, 30 * MINUTE),
    reopens: 1,
    toasts: [ROTATING],
  },
  'a rotation whose ticket is denied': {
    row: ROTATED_ROW,
    play() {
      screen.service.faults.set(ROUTES.ticket, denied('TIER_EXPIRED'));
      // The second request for a ticket is the rotation's; its refusal must leave the old tunnel
      // running, hence no reopen.
      return passUntil(() => screen.asked(ROUTES.ticket) > 1, 30 * MINUTE);
    },
    reopens: 0,
    toasts: [ROTATING],
  },
  'five failed attempts, each shown, and a connect by hand': {
    async play() {
      const counts = new Set<number>();
      // A set drops the repeats of a count that the store reports more than once and keeps the
      // order in which counts first came, so a skipped attempt or a sixth one would show.
      screen.store.subscribe(() => shownState() === 'reconnecting' && counts.add(screen.store.get().retryCount));
      screen.engine.stopTunnel();
      screen.engine.play('boxOpen', { fails: 'sing_box_dial_error' });
      moveTo('cellular');
      await passUntil(() => shownState() === 'failed', 2 * MINUTE);
      expect([...counts]).toEqual([1, 2, 3, 4, 5]);
      // Takes back the failing open, without which the connect by hand would fail too.
      screen.engine.reset();
      await screen.connect();
    },
    reopens: 1,
    toasts: [UNSTABLE, '当前节点异常，正在切换...', GIVEN_UP],
  },
  'attempts that hang until the watchdog, and a connect by hand': {
    async play() {
      screen.engine.stopTunnel();
      screen.engine.play('boxOpen', { neverSettles: true });
      moveTo('cellular');
      // The watchdog must strike between 179 and 181 seconds: the attempt still hangs at the first
      // and has failed at the second.
      await pass(179_000);
      expect(shownState()).toBe('reconnecting');
      await pass(2_000);
      expect(screen.store.get()).toMatchObject({ reconnectState: 'failed', isVpnConnected: false });
      screen.engine.reset();
      await screen.connect(undefined, MINUTE);
    },
    reopens: 1,
    toasts: [UNSTABLE, GIVEN_UP],
  },
  'three failed heartbeats': {
    async play() {
      // The fault ends with the first tunnel, so the heartbeats of its replacement get through.
      screen.service.faults.set(ROUTES.heartbeat, { status: 500, when: () => screen.engine.state().opens === 1 });
      killTunnel();
      await pass(16 * MINUTE);
    },
    reopens: 1,
    toasts: [UNSTABLE],
  },
  'a return to a tunnel that the native repair cures': {
    play: () => wakeToDeadTunnel('requestTunnelRepair', ['L0']),
    reopens: 0,
  },
  'a return to a tunnel that a new URL test cures': {
    play: () => wakeToDeadTunnel('resetNetworkStack', ['L0', 'L1']),
    reopens: 0,
  },
  'a return to a tunnel that nothing cures': {
    play: () => wakeToDeadTunnel(null, ['L0', 'L1', 'L3']),
    reopens: 1,
    toasts: [UNSTABLE],
  },
  'a pause for a login page that the user ends with a connect': {
    async play() {
      portal('pause_request');
      await pass(MINUTE);
      await screen.connect();
      // The resume arrives after the user has connected again and must not open a tunnel of its
      // own: one reopen, not two.
      portal('resume_request');
    },
    reopens: 1,
  },
  'a login page that is given up, and a connect by hand': {
    async play() {
      portal('pause_request');
      await pass(MINUTE);
      portal('resume_giveup');
      // A line that was still on its way must not bring a tunnel without a connection.
      screen.engine.log(screen.engine.lines.ticketExpired(1));
      // A minute is left for the late line to do harm before screen, engine and presence are found
      // empty.
      await pass(MINUTE);
      const { store, engine, presentOn } = screen;
      expect([store.get().isVpnConnected, engine.state().status, presentOn()]).toEqual([false, 'disconnected', []]);
      await screen.connect();
    },
    reopens: 1,
  },
  'a login page that is given up, and a reconnect whose profile holds no ticket': {
    row: MERGED_VLESS_ID,
    async play() {
      portal('pause_request');
      await pass(1_000);
      portal('resume_giveup');
      moveTo('cellular');
    },
    reopens: 1,
    toasts: [UNSTABLE],
  },
  'a stop during the pause for a login page that has just gone, and a connect': {
    async play() {
      // The pause is still closing the tunnel when the page is gone after 500 ms, and the stop
      // arrives in the midst of that.
      screen.engine.playNext('boxClose', { delayMs: 2_000 });
      portal('pause_request');
      await pass(500);
      portal('portal_cleared');
      await Promise.all([screen.actions.close.handleStop(), pass(MINUTE)]);
      await screen.connect();
    },
    reopens: 1,
  },
  'a ticket that runs out': {
    // After 30 seconds of connect and two minutes of play the first ticket has run out. The
    // second, taken at about 2:00, lasts beyond the final checks, so there is one reopen.
    prepare: ({ plain }) => (plain.tickets.terms.lifeMs = 2 * MINUTE),
    play: () => pass(2 * MINUTE),
    reopens: 1,
  },
  'a dead egress pool, which the next connect tries again': {
    // The row's own config is changed in place, before the dashboard loads it.
    prepare: ({ plain }) => Object.assign(plain.nodes.withId(FIRST_ROW).config, EGRESS),
    async play() {
      const egressLegs = () => screen.engine.state().running?.legs.filter(({ group }) => group === 'google-egress') ?? [];
      // Every egress leg that is running is made to fail, whatever its tag. The first reopen drops
      // them, and the second, by hand, has to bring them back: a dead pool is not remembered
      // beyond its connection.
      screen.engine.testLegs(Object.fromEntries(egressLegs().map(({ tag }) => [tag, 'context deadline exceeded'])));
      await pass(4 * MINUTE);
      expect(egressLegs()).toEqual([]);
      await Promise.all([screen.actions.close.handleStop(), pass(MINUTE)]);
      await screen.connect();
      expect(egressLegs()).not.toEqual([]);
    },
    reopens: 2,
  },
  'dead name resolution': {
    async play() {
      // Only lookups of these hosts fail; the tunnel itself is left alone, so the reconnect has to
      // come from the health check.
      for (const host of DNS_HEALTH_HOSTS) screen.service.faults.set(`https://${host}`, { transport: 'dns' });
      await passUntil(() => shownState() === 'reconnecting', 15 * MINUTE);
    },
    reopens: 2,
    toasts: [UNSTABLE],
  },
  'a video site that only another protocol reaches': {
    row: REALITY_ROW,
    prepare({ engine, service: { faults } }) {
      engine.testLegs({ 'sk6-direct': 1 });
      faults.set(TCP_PROBE_TARGET_IP, { transport: 'refused', way: 'direct' });
      // The site answers on one leg alone, so a tunnel that still prefers another cannot reach it.
      faults.set(VIDEO_SITE_URL, { transport: 'reset', when: ({ way }) => way?.leg !== 'vless-reality' });
    },
    async play() {
      await pass(MINUTE);
      expect(screen.engine.state().running?.legs.map(({ tag }) => tag)).not.toContain('sk6-direct');
    },
    reopens: 1,
  },
  'a connect by hand that fails while the last supervisor wakes up, and another': {
    async play() {
      screen.engine.stopTunnel();
      await pass(5_000);
      screen.engine.playNext('boxOpen', { fails: 'sing_box_dial_error', delayMs: 2_000 });
      // A tenth of a second leaves the failing open, which takes two, under way when the change of
      // network wakes the old supervisor. That one must neither bring back a tunnel nor add a
      // toast.
      await screen.connect(undefined, 100);
      moveTo('cellular');
      await pass(MINUTE);
      screen.expectDown();
      await screen.connect();
    },
    reopens: 1,
    toasts: [CONNECT_FAILED],
  },
  'a connect whose ticket is given but never arrives, and another': {
    async play() {
      await Promise.all([screen.actions.close.handleStop(), pass(1_000)]);
      // With `after` the service does its part and the answer is what gets lost, so a ticket
      // exists that the app never sees. `endStall` lifts this fault alone.
      const endStall = screen.service.faults.set(ROUTES.ticket, { transport: 'stall', after: true });
      await screen.connect(undefined, MINUTE);
      screen.expectDown();
      endStall();
      await screen.connect();
    },
    reopens: 1,
    toasts: [CONNECT_FAILED],
  },
  'a connect whose ticket is given but lost, and then denied, and another': {
    async play() {
      await Promise.all([screen.actions.close.handleStop(), pass(1_000)]);
      screen.service.faults.set(ROUTES.ticket, { transport: 'stall', after: true });
      await screen.connect();
      // The first request has hung; a later one meets the denial. No toasts are listed, so the
      // user is told nothing here, unlike in the flow above.
      screen.service.faults.set(ROUTES.ticket, denied('TIER_EXPIRED'));
      await pass(MINUTE);
      screen.expectDown();
      screen.service.faults.clear();
      await screen.connect();
    },
    reopens: 1,
  },
  'a crash while a rebuild waits for its profile': {
    play: () => crashDuring(() => screen.engine.log(screen.engine.lines.ticketExpired(1))),
    reopens: 1,
  },
  'a crash while a re-emit waits for its profile': {
    row: REALITY_ROW,
    play: () => crashDuring(() => reconnectManager.reemitProfileAndReload(TROJAN_FIRST)),
    reopens: 1,
  },
  'a crash while the open of a re-emit that a check has overtaken is slow': {
    row: REALITY_ROW,
    async play() {
      await overtakeSlowReemit();
      // Only the old service dies: the open that it has yet to begin finds a new one.
      screen.engine.loseTunnel();
      // Sent by hand because `stopTunnel` would also end the pending open, which is the case of
      // the next flow.
      screen.engine.emit('VPNLifecycle', { event: 'vpn_stopped', reason: 'crashed' });
    },
    reopens: 1,
  },
  'a crash that ends the open of a re-emit which a check has overtaken': {
    row: REALITY_ROW,
    async play() {
      await overtakeSlowReemit();
      // Nine of the open's ten seconds are still to come, so the crash hits the open itself, and
      // the reconnect shows in a toast.
      screen.engine.stopTunnel('crashed');
    },
    reopens: 1,
    toasts: [UNSTABLE],
  },
  'a stop during the reconnect that follows a login page which was given up, and a connect': {
    async play() {
      portal('pause_request');
      await pass(1_000);
      portal('resume_giveup');
      screen.engine.playNext('setProfile', { delayMs: 5_000 });
      moveTo('cellular');
      // A presence means that the reconnect is under way, while the delayed `setProfile` keeps its
      // tunnel from coming up before the stop.
      await passUntil(() => screen.presentOn().length > 0, 5_000);
      await Promise.all([screen.actions.close.handleStop(), pass(MINUTE)]);
      screen.expectDown();
      await screen.connect();
    },
    reopens: 1,
    toasts: [UNSTABLE],
  },
};

async function expectNoSecretInLogFiles(): Promise<void> {
  const { token, refreshToken, plain } = screen;
  await logger.flush();
  const written = [...contents.values()].map((bytes) => new TextDecoder().decode(bytes)).join('\n');
  // These two lines prove that the logs did reach the files; over empty ones the search for
  // secrets would pass without having looked at anything.
  for (const ofEachLog of ['/connection/ticket', 'connect ticket 已簽出']) expect(written).toContain(ofEachLog);
  // Includes tickets that were issued but never arrived or have since been replaced.
  const secrets = [token, refreshToken, ...plain.tickets.issued.map((ticket) => ticket.token)];
  expect(secrets.filter((secret) => written.includes(secret))).toEqual([]);
}

beforeEach(() => {
  contents.clear();
  // The mocked `logApp` is led to the real logger, so that the files hold what the app logs; they
  // are emptied first, or one flow's secrets would be sought in another's lines.
  jest.mocked(logApp).mockImplementation((...line) => void logger.logApp(...line));
});
afterEach(() => screen.leave());

test.each(Object.entries(FLOWS))('after %s all agree on the tunnel, and a stop leaves nothing', async (_, flow) => {
  const { row = FIRST_ROW, prepare = () => undefined, play, reopens, toasts = [] } = flow;
  screen = await openPlainDashboard({ prepare });
  const { engine, actions, timers } = screen;
  await screen.connect(row, 30_000);
  await play();
  // Gives a reopen that `play` has only set off the time to finish, and an unwanted extra one the
  // time to show.
  await pass(20_000);
  screen.expectUpOn(row);
  // The first connect is taken off the count, and `carries` tells a working tunnel from one that
  // is merely up.
  expect([engine.state().opens - 1, engine.way()?.carries, screen.toasts]).toEqual([reopens, true, toasts]);
  await screen.expectTrafficShown();

  await Promise.all([actions.close.handleStop(), pass(MINUTE)]);
  screen.expectDown();
  // The sign-in has a timer of its own.
  await Promise.all([auth.signOut(), pass(MINUTE)]);
  expect(timers.left()).toEqual([]);
  await expectNoSecretInLogFiles();
});

test("a slow stop that ends after its sign-in leaves the next one's connection alone", async () => {
  screen = await openPlainDashboard();
  await screen.connect(FIRST_ROW, 30_000);
  screen.engine.playNext('boxClose', { delayMs: 5_000 });
  // Not awaited: the close takes five seconds, and the screen is to go after one.
  void screen.actions.close.handleStop();
  await pass(1_000);
  screen.close();
  // The old stop ends about four seconds into these ten. It must withdraw neither the new presence
  // on 202 nor the wish to be connected.
  await Promise.all([connectionManager.connect(screen.user.id, 202), pass(10_000)]);
  expect([screen.presentOn(), connectionManager.isConnectionDesired()]).toEqual([[202], true]);
});
