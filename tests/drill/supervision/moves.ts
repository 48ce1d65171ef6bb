/*
 * Turns a seed's random numbers into one move on the phone: a tap, a fault of the service or the
 * engine, a login page or a change of network. makeMove lets likelyMoves choose the groups that
 * suit the phone's present state, has one move played from them and returns its text for the
 * trail. It returns at once, so whatever a move has begun goes on only while the caller lets time
 * pass. The rounds and the trials use some of the moves and isAtWork directly.
 */
import { DNS_HEALTH_HOSTS } from '@/settings/preflight';
import { currentAppState } from '@/tests/platform/app-state';
import type { Fault } from '@/tools/service/faults';
import { denied, deviceLimit, ORDERS, REFUSALS, ROUTES } from '@/tools/service/plain';
import { CAPTIVE_ACTION_TAG, captivePortalState } from '@/utils/captive-portal';
import type { JsonRecord } from '@/utils/common/check';
import { connectionManager } from '@/utils/connection-manager';
import { dnsRecoveryArbiter } from '@/utils/dns-death';
import { runIsolatedDiagnosticTest } from '@/utils/diagnostics/isolated-test';
import { reconnectManager } from '@/utils/reconnect-manager';
import type { Phone, Screen } from './phone';
import { background, choose, engineCall, foreground, makeOneOf, network, offline, systemStop, tapOn } from '../moves';
import type * as Shared from '../moves';
import type { Random } from '../random';

type Move = Shared.Move<Phone>;
type Moves = Shared.Moves<Phone>;

/** A slow request is answered late, not heard late: no client can take back one that arrives after its farewell. */
const TICKET_FAULTS: readonly [Fault, ...Fault[]] = [
  { delayMs: 800, after: true, times: 2 },
  { delayMs: 6_000, after: true, times: 2 },
  { transport: 'stall', times: 1 },
  { transport: 'reset', times: 2 },
  { status: 503, body: 'down', times: 4 },
  { ...denied('TIER_EXPIRED'), times: 2 },
  { ...deviceLimit(2, []), times: 1 },
  { ...REFUSALS.quotaExceeded, times: 1 },
];

const HEARTBEAT_ORDERS = [ORDERS.disconnect('bye'), ORDERS.quotaExceeded, ORDERS.preferredIPs('192.0.2.7')] as const;

const tap = tapOn<Screen>;

/** The one button, which connects or stops. */
const press = (isStop: boolean) =>
  tap(({ view }) => {
    const { isConnected, isDisabled, onConnect, onDisconnect } = view().actionButton;
    // The button has to be in the state that the tap wants to change: a connect (isStop false) on
    // a connected phone compares true with false, and is not offered.
    if (isDisabled || isConnected !== isStop) return 'not offered';
    return isStop ? onDisconnect() : onConnect();
  });

export const connect = press(false);
export const stop = press(true);

/** Taps on one of the rows that are shown, and then perhaps on the switch button. */
const tapRow = (switches: boolean) =>
  tap(({ view, actions }, random) => {
    const [first, ...more] = view().nodeList.nodes;
    if (!first) return 'not offered';
    // Naming the first row apart from the rest proves to the type checker that the list is not
    // empty, which random.pick demands.
    return choose(random.pick([first, ...more]).id, async (id) => {
      await actions.legacy.switchRegion(id);
      // The view is read anew after the wait, since the selection may have changed which button is
      // there. Without a switch button nothing more happens.
      if (switches) view().switchButton?.onConfirm();
    });
  });

const pick = tapRow(false);
const pickAndSwitch = tapRow(true);

const signOut = tap(({ view }) => view().logoutConfirm.onConfirm());
/**
 * Not awaited: the sign-in needs the clock to move, and that happens only after the move has
 * returned. With a screen already there it does nothing.
 */
const signIn: Move = (phone) => void phone.signIn();

const protocolTest = tap(({ view }, random) => {
  const { isVpnBusy, buildBaseConfig, nodeId } = view().settings.protocolTest;
  // nodeId is compared with null, not tested for truth, so that an id of 0 would still count as a
  // node.
  if (isVpnBusy || !buildBaseConfig || nodeId === null) return 'not offered';
  return choose(random.pick(['sk6-direct', 'vless-fb'] as const), (protocol) =>
    runIsolatedDiagnosticTest({ protocol, buildBaseConfig, nodeId }),
  );
});

/** Half of the time the native service goes on calling it healthy. Somebody looks at once. */
const failing =
  (kill: Move): Move =>
  (phone, random) => {
    const beat = choose(random.pick(['healthy', 'silent', 'no-mtu', 'no-mtu'] as const), phone.engine.aliveBeat);
    // The order matters: what the native service says is settled before the tunnel dies, and the
    // network move comes after both.
    return [beat, kill(phone, random), network(phone, random)];
  };

const deadNode = failing(({ engine }) => engine.killNodes(engine.way()?.nodeAddress ?? ''));
const deadTunnel = failing(({ engine }, random) => choose(random.pick([1, 2, 4, 99]), engine.killTunnels));
const crash = failing(({ engine }) => engine.stopTunnel('crashed'));

export const tellOfPortal = ({ engine }: Phone, action: string) =>
  engine.marker(CAPTIVE_ACTION_TAG, { action, state: 'confirmed_portal' });

const portal: Move = (phone, random) => {
  const actions: readonly [string, ...string[]] =
    captivePortalState.getPhase() === 'idle'
      ? ['portal_confirmed', 'pause_request', 'pause_request']
      : ['pause_request', 'resume_request', 'resume_request', 'resume_request', 'portal_cleared', 'resume_giveup'];
  // pick gives each entry the same chance, so repeats are weights: an idle phase gets
  // pause_request in two of three cases, any other gets resume_request in three of six.
  return choose(random.pick(actions), (action) => tellOfPortal(phone, action));
};

const staleTicket: Move = ({ engine }) => engine.log(engine.lines.ticketExpired(1));
const deadEgress: Move = ({ engine }) => engine.marker('sprint28-w5-ge-pool-empty-fastfail', {}, true);

/** The watcher takes minutes to be sure, so its verdict is played too. */
const deadDns: Move = ({ service }) => {
  // These faults carry no count of times, so they stay until calmDown clears the service's faults.
  for (const host of DNS_HEALTH_HOSTS) service.faults.set(`https://${host}`, { transport: 'dns' });
  if (reconnectManager.state === 'connected') void dnsRecoveryArbiter.request();
};

const reemit: Move = () => {
  const wish = { forceProtocol: 'trojan', disabledTags: ['sk6-direct'], reason: 'drill' };
  // The reload may fail under the other faults of the round. Its rejection is dropped here, as an
  // unhandled one could end the test; the outcome is judged by the phone's state.
  reconnectManager.reemitProfileAndReload(wish).catch(() => undefined);
};

/** Heartbeats are minutes apart, so these are sent out of turn. */
const heartbeatsFail: Move = ({ service }) => {
  // The fault lasts for as many requests as the loop below sends.
  service.faults.set(ROUTES.heartbeat, { status: 500, times: 3 });
  for (let beat = 0; beat < 3; beat++) void connectionManager.refreshHeartbeat();
};

const order: Move = ({ service }, random) =>
  choose(random.pick<JsonRecord>(HEARTBEAT_ORDERS), (next) => {
    // The service handles the heartbeat first, and then this order takes the place of its answer,
    // for one request.
    service.faults.set(ROUTES.heartbeat, { body: { code: 0, data: next }, after: true, times: 1 });
    void connectionManager.refreshHeartbeat();
  });

const ticketFault: Move = ({ service }, random) =>
  choose(random.pick(TICKET_FAULTS), (fault) => service.faults.set(ROUTES.ticket, fault));

const BREAKING: Moves = { deadNode, deadTunnel, crash, network, heartbeatsFail, systemStop };
const REBUILDING: Moves = { pickAndSwitch, staleTicket, deadEgress, deadDns, reemit, portal };
const FAULTS: Moves = { engineCall, ticketFault, offline, background, pick };
const ENDING: Moves = { stop, order, signOut, protocolTest };

/**
 * Any one of screen, supervisor and engine is enough. The loose comparison with null also covers
 * the undefined of a phone without a screen, which then has no rebuild running.
 */
export const isAtWork = (phone: Phone): boolean =>
  phone.screen()?.rebuild.running() != null ||
  ['detecting', 'reconnecting'].includes(reconnectManager.state) ||
  ['connecting', 'disconnecting'].includes(phone.engine.state().status);

/** Mostly what leads on from where the phone is: to a tunnel, into a repair, and then into its way. */
function likelyMoves(phone: Phone): readonly [Moves, ...Moves[]] {
  // The first check that holds decides, so their order is a ranking: an app in the background
  // comes before a missing screen, and a login page before work under way. Groups are repeated to
  // weigh more: without a tunnel, connect alone fills three of the five entries.
  const screen = phone.screen();
  if (currentAppState() !== 'active') return [{ foreground }, { foreground }, BREAKING, REBUILDING, FAULTS];
  if (!screen) return [{ signIn }, { signIn }, { network }];
  if (captivePortalState.getPhase() !== 'idle') return [{ portal }, { portal }, { stop, connect }, BREAKING, FAULTS];
  if (isAtWork(phone)) return [ENDING, { stop, connect }, REBUILDING, BREAKING, { network }, FAULTS, { engineCall }];
  if (!screen.store.get().isVpnConnected) return [{ connect }, { connect }, { connect }, { network, pick }, FAULTS];
  return [BREAKING, BREAKING, REBUILDING, REBUILDING, { engineCall }, FAULTS, ENDING];
}

export const makeMove = (phone: Phone, random: Random): string => makeOneOf(likelyMoves(phone), phone, random);
