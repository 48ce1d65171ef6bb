import { currentAppState } from '@/tests/platform/app-state';
import { setOutsideTimeout } from '@/tests/platform/timers';
import type { Fault } from '@/tools/service/faults';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { requestMemberReticket } from '@/utils/member-connection/reticket';
import { runIsolatedDiagnosticTest } from '@/utils/diagnostics/isolated-test';
import { isVpnBusy } from '@/utils/dashboard/state';
import { vedo } from '@/utils/tunnel/engine';
import type { Phone } from './phone';
import { background, choose, engineCall, foreground, makeOneOf, network, offline, systemStop, tapOn } from '../moves';
import type * as Shared from '../moves';
import type { Random } from '../random';

type Move = Shared.Move<Phone>;
type Moves = Shared.Moves<Phone>;
type Screen = NonNullable<ReturnType<Phone['screen']>>;

const NODES = [101, 102, 103, 104] as const;
const MODES = ['smart', 'global'] as const;
const GB = 1_000_000_000;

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

const connect = tap(({ store, actions }) => {
  const { isInitialSyncing, overlay } = store.get();
  if (isInitialSyncing) return 'not offered';
  return overlay ? actions.view.reconnectAfterError() : actions.connect.handleKeloConnect();
});

const disconnect = tap(({ store, actions }) => store.get().isVpnConnected && void actions.close.handleUserDisconnect());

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
const FAULTS: Moves = { engineCall, ticketFault, offline, background };
const ENDING: Moves = { disconnect, quota, systemStop, remount, signOut, protocolTest };

/** Mostly what leads on from where the phone is: to a tunnel, into a rebuild, and then into its way. */
function likelyMoves(phone: Phone): readonly [Moves, ...Moves[]] {
  const screen = phone.screen();
  if (currentAppState() !== 'active')
    return [{ foreground }, { foreground }, REBUILDING, FAULTS, { quota, systemStop }];
  if (!screen) return [{ signIn }, { signIn }, { network }];
  const { isVpnConnected } = screen.store.get();
  if (screen.rebuild.running()) return [ENDING, ENDING, REBUILDING, { network }, FAULTS, { engineCall }];
  if (!isVpnConnected) return [{ connect }, { connect }, { connect }, { network, remount, engineCall }];
  return [REBUILDING, REBUILDING, REBUILDING, { network }, { engineCall }, FAULTS, ENDING];
}

export const makeMove = (phone: Phone, random: Random): string => makeOneOf(likelyMoves(phone), phone, random);
