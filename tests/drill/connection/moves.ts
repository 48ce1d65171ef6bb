import { changeAppState, currentAppState } from '@/tests/platform/app-state';
import { changeNetwork, currentNetwork } from '@/tests/platform/network-state';
import { setOutsideTimeout } from '@/tests/platform/timers';
import type { Fault } from '@/tools/service/faults';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { requestMemberReticket } from '@/utils/member-connection/reticket';
import { runIsolatedDiagnosticTest } from '@/utils/diagnostics/isolated-test';
import { isVpnBusy } from '@/utils/dashboard/state';
import { vedo } from '@/utils/tunnel/engine';
import type { Phone } from './phone';
import { background, choose, engineCall, foreground, makeOneOf, systemStop, tapOn } from '../moves';
import type * as Shared from '../moves';
import type { Random } from '../random';

type Move = Shared.Move<Phone>;
type Moves = Shared.Moves<Phone>;
type Screen = NonNullable<ReturnType<Phone['screen']>>;

const NODES = [101, 102, 103, 104] as const;
const MODES = ['smart', 'global'] as const;
const GB = 1_000_000_000;
const MINUTE = 60_000;

const TICKET_FAULTS: readonly [Fault, ...Fault[]] = [
  { delayMs: 800, times: 2 },
  { delayMs: 6_000, times: 2 },
  { transport: 'stall', times: 1 },
  { transport: 'reset', times: 2 },
  { status: 503, body: 'down', times: 4 },
  { refuse: 'CONCURRENT_CONNECTION_LIMIT', times: 2 },
  { refuse: 'NO_ENTITLEMENT', times: 1 },
  { refuse: 'BACKEND_TEMPORARY_FAILURE', data: { reason: 'rate_limited', retryAfterSeconds: 10 }, times: 1 },
];

const tap = tapOn<Screen>;

const connect: Move = (phone, random) =>
  tap(({ store, actions }) => {
    const { isInitialSyncing, overlay } = store.get();
    if (isInitialSyncing) return 'not offered';
    phone.wish.tap();
    return overlay ? actions.view.reconnectAfterError() : actions.connect.handleKeloConnect();
  })(phone, random);

const disconnect = tap(({ store, actions }) => store.get().isVpnConnected && void actions.close.handleUserDisconnect());

/** The reading that finds the traffic used up closes the tunnel; a moment later there is traffic again. */
const quota: Move = (phone) => {
  phone.membership.usedBytes = 150 * GB;
  phone.screen()?.actions.plan.performFreeTrafficRefresh();
  setOutsideTimeout(() => (phone.membership.usedBytes = 0), 100);
};

/** On a screen that shows a tunnel a pick asks for one. A toast at once turns it away. */
const node: Move = (phone, random) =>
  tap(({ store, actions }, { pick }) => {
    const nodeId = pick(NODES);
    const { length } = phone.toasts;
    if (store.get().isVpnConnected) phone.wish.tap();
    actions.switch.handleKeloSelectNode(nodeId);
    if (phone.toasts.length > length) return [nodeId, 'turned away'];
    phone.pick.pick(nodeId);
    return nodeId;
  })(phone, random);

const smart: Move = (phone, random) =>
  tap(({ store, actions }) => {
    if (store.get().isVpnConnected) phone.wish.tap();
    phone.pick.pick(null);
    void actions.switch.handleKeloSmartSelect();
  })(phone, random);

const mode = tap(({ actions }, { pick }) => choose(pick(MODES), actions.switch.handleKeloSelectRoutingMode));
const purchase: Move = () => requestMemberReticket('purchase');
const withdraw: Move = ({ service, engine }) => void [service.state.tickets.withdraw(), engine.age(30)];
const denyNode: Move = (phone, { pick }) =>
  choose(pick(NODES), (id) => {
    phone.service.state.tickets.denyingNodes.add(id);
    phone.pick.noteDenial(id);
  });

const coming = new Set<ReturnType<typeof setOutsideTimeout>>();

/** Comes over the phone after a while, whatever it does by then. */
const comeLater = (work: () => void, afterMs: number) => void coming.add(setOutsideTimeout(work, afterMs));

export const cancelComing = (): void => coming.forEach(clearTimeout);

/** Another kind of network, on which the old tunnel may be dead. */
const network: Move = ({ engine }, { pick }) =>
  choose(pick(['survived', 'not survived']), (fate) => {
    if (fate === 'not survived') engine.killTunnels();
    changeNetwork({ type: currentNetwork().type === 'cellular' ? 'wifi' : 'cellular', isConnected: true });
  });

const pocket: Move = (phone, random) => {
  changeAppState('background');
  return network(phone, random);
};

/** It may come while the app still thinks about a change that came with it. */
const otherVpn: Move = (phone, random) =>
  choose(Math.floor(random.next() * 5_000), (afterMs) => comeLater(() => systemStop(phone, random), afterMs));

const roam: Move = (phone, random) => [network(phone, random), otherVpn(phone, random)];

const serviceOutage: Move = ({ service }, { pick }) =>
  choose(pick([1, 4, 12]), (minutes) =>
    comeLater(service.faults.set('/api/*', { transport: 'refused' }), minutes * MINUTE),
  );

/** Returns what brings the network back. */
export function goOffline({ service }: Phone): () => void {
  const reachService = service.faults.set('/api/*', { transport: 'dns' });
  changeNetwork({ isConnected: false });
  return () => {
    reachService();
    changeNetwork({ isConnected: true });
  };
}

const networkOutage: Move = (phone, { pick }) =>
  choose(pick([1, 4, 12]), (minutes) => comeLater(goOffline(phone), minutes * MINUTE));

const selfcheck: Move = ({ engine }, { pick }) =>
  choose(pick(['ok', 'broken'] as const), (next) => {
    engine.connections('broken', next);
    if (engine.state().status === 'connected') vedo().runTunTcpSelfcheckNow('foreground_recheck');
  });

const ticketFault: Move = ({ service }, { pick }) =>
  choose(pick(TICKET_FAULTS), (fault) => service.faults.set(TICKET_ROUTE, fault));

/** The panel offers it whenever no connect or stop runs. */
const protocolTest = tap(({ store, actions }, { pick }) => {
  if (isVpnBusy(store.get())) return 'not offered';
  const { buildDiagnosticBaseConfig: buildBaseConfig } = actions.diagnose;
  // No node has the last of these, so that its test ends before it takes the tunnel.
  return choose(pick(['trojan', 'sk6-direct', 'vless-fb'] as const), (protocol) =>
    runIsolatedDiagnosticTest({ protocol, buildBaseConfig, nodeId: NODES[0] }),
  );
});

const remount: Move = (phone) => phone.remount();
const signOut: Move = (phone, random) => tap(() => void phone.signOut())(phone, random);
const signIn: Move = (phone) => void phone.signIn();

const REBUILDING: Moves = { node, smart, mode, network, purchase, withdraw, denyNode, selfcheck };
const FAULTS: Moves = { engineCall, ticketFault, networkOutage, serviceOutage, background, pocket };
const ENDING: Moves = { disconnect, quota, systemStop, otherVpn, roam, remount, signOut, protocolTest };

/** Mostly what leads on from where the phone is: to a tunnel, into a rebuild, and then into its way. */
function likelyMoves(phone: Phone): readonly [Moves, ...Moves[]] {
  const screen = phone.screen();
  if (currentAppState() !== 'active')
    return [{ foreground }, { foreground }, REBUILDING, FAULTS, { quota, systemStop }];
  if (!screen) return [{ signIn }, { signIn }, { network }];
  const { isVpnConnected } = screen.store.get();
  if (screen.rebuild.running() === 'connect') return [ENDING, FAULTS, { node, smart }, { node }, { network }];
  if (screen.rebuild.running()) return [ENDING, ENDING, REBUILDING, { network }, FAULTS, { engineCall }];
  if (!isVpnConnected) return [{ connect }, { connect }, { connect }, { network, remount, engineCall }];
  return [REBUILDING, REBUILDING, REBUILDING, { network }, { engineCall }, FAULTS, ENDING];
}

const serviceDown: Move = (phone) => void phone.service.faults.set('/api/*', { transport: 'refused' });
const engineDown: Move = (phone) => phone.engine.play('boxOpen', { fails: 'sing_box_dial_error' });

/** The tunnel is lost, and the service then refuses the member another one. */
const refusal: Move = (phone, random) => {
  const { service, wish } = phone;
  function noteRefusal(): boolean {
    const isRefused = wish.isLost();
    if (isRefused) wish.letGo('refused by the service');
    return isRefused;
  }
  engineDown(phone, random);
  service.faults.set(TICKET_ROUTE, { refuse: 'NO_ENTITLEMENT', times: 1, when: noteRefusal });
};

const offline: Move = (phone) => void goOffline(phone);
const LASTING: Moves = { serviceDown, engineDown, offline, refusal };

/** Something that lasts, and a change of network in the middle of it, which may well cost the tunnel. */
export function makeTrouble(phone: Phone, random: Random): string {
  comeLater(() => network(phone, random), 5_000);
  return makeOneOf([LASTING], phone, random);
}

export const makeMove = (phone: Phone, random: Random): string => makeOneOf(likelyMoves(phone), phone, random);
