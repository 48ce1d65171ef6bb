import type { Play } from '@/platform/simulated';
import { changeAppState, currentAppState } from '@/tests/platform/app-state';
import { changeNetwork } from '@/tests/platform/network-state';
import { setOutsideTimeout } from '@/tests/platform/timers';
import type { Fault } from '@/tools/service/faults';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { requestMemberReticket } from '@/utils/member-connection/reticket';
import { runIsolatedDiagnosticTest } from '@/utils/diagnostics/isolated-test';
import { vedo } from '@/utils/tunnel/engine';
import type { Phone } from './phone';
import type { Random } from '../random';

/** Does something, and answers what a reader of the failure needs to know beyond the move's name. */
type Move = (phone: Phone, random: Random) => unknown;
type Screen = NonNullable<ReturnType<Phone['screen']>>;

const NODES = [101, 102, 103, 104] as const;
const MODES = ['smart', 'global'] as const;
const GB = 1_000_000_000;

const SLOW: readonly [Play, ...Play[]] = [
  { delayMs: 400 },
  { delayMs: 3_000 },
  { delayMs: 12_000 },
  { delayMs: 28_000 },
];
const FAILING: readonly [Play, ...Play[]] = [
  { fails: 'sing_box_dial_error' },
  { fails: 'sing_box_dial_error', delayMs: 2_000 },
  { fails: 'sing_box_dial_error', works: true },
];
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

/** The member can tap only on what he sees. */
const tap =
  (work: (screen: Screen, random: Random) => unknown): Move =>
  (phone, random) => {
    const screen = phone.screen();
    return screen && currentAppState() === 'active' ? work(screen, random) : 'unseen';
  };

function choose<T>(choice: T, work: (choice: T) => unknown): T {
  void work(choice);
  return choice;
}

const connect = tap(({ store, actions }) => {
  const { isInitialSyncing, overlay } = store.get();
  if (isInitialSyncing) return 'not offered';
  return overlay ? actions.view.reconnectAfterError() : actions.connect.handleKeloConnect();
});

const engineCall: Move = ({ engine }, { pick }) => {
  const operation = pick(['buildEngineProfile', 'setProfile', 'boxOpen', 'boxOpen', 'boxClose', 'getStatus'] as const);
  return [operation, choose(pick(pick([SLOW, SLOW, FAILING])), (play) => engine.playNext(operation, play))];
};

const disconnect = tap(({ store, actions }) => store.get().isVpnConnected && void actions.close.handleUserDisconnect());

const network: Move = (_, { pick }) =>
  choose(pick(['wifi', 'cellular']), (type) => changeNetwork({ type, isConnected: true }));

/** The reading that finds the traffic used up closes the tunnel; a moment later there is traffic again. */
const quota: Move = (phone) => {
  phone.membership.usedBytes = 150 * GB;
  phone.screen()?.actions.plan.performFreeTrafficRefresh();
  setOutsideTimeout(() => (phone.membership.usedBytes = 0), 100);
};

const node = tap(({ actions }, { pick }) => choose(pick(NODES), actions.switch.handleKeloSelectNode));
const smart = tap(({ actions }) => void actions.switch.handleKeloSmartSelect());
const mode = tap(({ actions }, { pick }) => choose(pick(MODES), actions.switch.handleKeloSelectRoutingMode));
const purchase: Move = () => requestMemberReticket('purchase');
const withdraw: Move = ({ service, engine }) => void [service.state.tickets.withdraw(), engine.age(30)];
const denyNode: Move = ({ service }, { pick }) =>
  choose(pick(NODES), (id) => service.state.tickets.denyingNodes.add(id));
const offline: Move = () => changeNetwork({ type: 'none', isConnected: false });

const selfcheck: Move = ({ engine }, { pick }) =>
  choose(pick(['ok', 'broken'] as const), (next) => {
    engine.connections('broken', next);
    if (engine.state().status === 'connected') vedo().runTunTcpSelfcheckNow('foreground_recheck');
  });

const ticketFault: Move = ({ service }, { pick }) =>
  choose(pick(TICKET_FAULTS), (fault) => service.faults.set(TICKET_ROUTE, fault));

/** The panel offers it whenever no connect or stop runs. */
const protocolTest = tap(({ store, actions }, { pick }) => {
  if (store.get().isVpnBusy) return 'not offered';
  const { buildDiagnosticBaseConfig: buildBaseConfig } = actions.diagnose;
  // No node has the last of these, so that its test ends before it takes the tunnel.
  return choose(pick(['trojan', 'sk6-direct', 'vless-fb'] as const), (protocol) =>
    runIsolatedDiagnosticTest({ protocol, buildBaseConfig, nodeId: NODES[0] }),
  );
});

const systemStop: Move = ({ engine }) => engine.stopTunnel('revoked');
const remount: Move = (phone) => phone.remount();
const signOut: Move = (phone, random) => tap(() => void phone.signOut())(phone, random);
const signIn: Move = (phone) => void phone.signIn();
const background: Move = () => changeAppState('background');
const foreground: Move = () => changeAppState('active');

type Moves = Record<string, Move>;

const REBUILDING: Moves = { node, smart, mode, network, purchase, withdraw, denyNode, selfcheck };
const FAULTS: Moves = { engineCall, ticketFault, offline, background };
const ENDING: Moves = { disconnect, quota, systemStop, remount, signOut, protocolTest };

/** Mostly what leads on from where the phone is: to a tunnel, into a rebuild, and then into its way. */
function likelyMoves(phone: Phone): readonly [Moves, ...Moves[]] {
  const screen = phone.screen();
  if (currentAppState() !== 'active')
    return [{ foreground }, { foreground }, REBUILDING, FAULTS, { quota, systemStop }];
  if (!screen) return [{ signIn }, { signIn }, { network }];
  const { isVpnConnected, isVpnBusy } = screen.store.get();
  if (screen.rebuild.running() || isVpnBusy) return [ENDING, ENDING, REBUILDING, { network }, FAULTS, { engineCall }];
  if (!isVpnConnected) return [{ connect }, { connect }, { connect }, { network, remount, engineCall }];
  return [REBUILDING, REBUILDING, REBUILDING, { network }, { engineCall }, FAULTS, ENDING];
}

/** Makes one move, and says which. */
export function makeMove(phone: Phone, random: Random): string {
  const moves = Object.entries(random.pick(likelyMoves(phone)));
  const [name, move] = moves[Math.floor(random.next() * moves.length)] ?? ['connect', connect];
  return `${name} ${JSON.stringify(move(phone, random)) ?? ''}`;
}
