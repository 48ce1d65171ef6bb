/*
 * Brings up a tunnel for a tap or for a round of automatic recovery, and then starts what looks
 * after it. handleStart takes the pending round, holds isVpnBusy for the whole run and hands over
 * to the member path or to the older region path. In the member path connect picks a node,
 * respects a backoff, builds the profile and opens the tunnel, asking after its waits whether the
 * connect is still wanted. settle then shows the tunnel and runs the follow-up steps. A cancelled
 * connect ends quietly, while other errors are told to the member.
 */
import { BRAND_FEATURES } from '@/utils/brand';
import { errorMessage } from '@/utils/common/check';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { decideMemberPendingGate, formatMemberPendingRemainSec } from '@/utils/member-connection/backoff';
import { buildMemberProfile, type BuiltMemberProfile } from '@/utils/member-connection/connect';
import { openMemberTunnel } from '@/utils/member-connection/open';
import { pickLowestLatencyRegionId } from '@/utils/nodes/rows';
import { hydratePreferredRoutingMode } from '@/utils/routing/mode';
import { recordExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { beginStartFailureAttempt } from '@/utils/telemetry/start-failure';
import { vedo } from '@/utils/tunnel/engine';
import { checkVersion } from '@/utils/version-check';
import type { DashboardContext, Flow } from '../context';
import type { AutoRecoverRound } from '../held';
import { logAutoRecover } from './auto-recover-log';
import { tellConnectFailure } from './connect-failure';
import { watchForStop } from './stop-watch';

/** The member stopped, or his session ended, while the connect was under way. */
class ConnectCancelled extends Error {}

/** The node that a connect asks for, and who chose it; null leaves the choice to the service. */
interface Choice {
  /**
   * At most one of the two ids is filled: an automatic pick is made only when nothing is selected.
   */
  selectedNodeId: number | null;
  autoPickedNodeId: number | null;
}

/** One try to connect. Without a round, the member has asked for it. */
interface Attempt {
  attemptId: string;
  round: AutoRecoverRound | null;
  preflightPrePromise: Promise<unknown> | undefined;
  /**
   * Turns false once the connect is no longer wanted. It has to be asked again after a wait, since
   * the answer can change in the meantime.
   */
  isWanted(): boolean;
}

interface Session {
  built: BuiltMemberProfile;
  askedNodeId: number | null;
  openStartedAtMs: number;
}

/** A start goes on whatever the answer is: the newest version can only be had through the tunnel. */
async function noteVersion(selectedRegion: number): Promise<void> {
  const versionStatus = await checkVersion();
  logApp('info', 'handleStart: version check result', { versionStatus, selectedRegion });
  if (versionStatus !== 'force_update') return;
  logApp('warn', '[VersionCheck] force_update 但仍允許連線（隧道下載路線）', {
    ref: 'forceupdate-gate-removed-2026-08-06',
    site: 'veltrane/handleStart',
  });
}

/** Whether the service asked to be left alone for a while; the member is told for how long. */
function isHeldBack({ store, held, clock }: DashboardContext, choice: Choice, { round }: Attempt): boolean {
  // connect sets the intent just before this call. Asked any earlier, the gate would judge by the
  // intent of the previous attempt.
  const intent = held.memberConnectIntent;
  const gate = decideMemberPendingGate({ ...choice, intent, now: clock.now() });
  if (!gate.blocked) return false;
  const { nodeId, kind, remainMs, waitMs, waitSource, blockedAttempts } = gate;
  const remainSec = formatMemberPendingRemainSec(remainMs);
  store.set({ memberPendingUi: { offerNodeSwitch: false, backoff: { nodeId, remainSec, kind } } });
  fireMarker('vpn336-member-pending-backoff', {
    action: 'blocked',
    target_node: nodeId,
    intent,
    wait_ms: waitMs,
    wait_source: waitSource,
    blocked_attempts: blockedAttempts,
    overridden: false,
    remain_ms: remainMs,
    backoff_kind: kind,
  });
  // A held-back round is logged as cancelled, so its record does not end without an outcome.
  logAutoRecover(round, { outcome: 'cancelled', reason: 'pending_backoff', backoff_kind: kind, remain_ms: remainMs });
  return true;
}

/** Brings a tunnel up, or resolves to null when the service wants to be left alone. */
async function connect(context: DashboardContext, attempt: Attempt): Promise<Session | null> {
  const { store, held, clock, actions } = context;
  const { attemptId, round, isWanted } = attempt;
  // Checks after the wait, because a stop can arrive while the work is running. Throwing here
  // keeps the later steps from starting; an error of the work itself passes through unchanged.
  const whileWanted = async <T>(work: Promise<T>): Promise<T> => {
    const result = await work;
    if (!isWanted()) throw new ConnectCancelled();
    return result;
  };

  // A node that is picked from here on counts for the next connect.
  const { selectedNodeId, manualNodeId } = store.get();
  if (!round) vedo().beginVpnConsentManualAttempt();
  await whileWanted(vedo().initialize());
  // A recovery round brings its own node, and the smart pick is asked only when it has none.
  const autoPick = async () => round?.nodeId ?? actions.ensureMemberSmartPickId('quick_connect');
  // A selected node wins even over the round's. With 101 selected and a round for 102, this stays
  // null and 101 is asked for; with nothing selected, 102 is.
  const autoPickedNodeId = selectedNodeId === null ? await whileWanted(autoPick()) : null;
  held.memberConnectIntent = manualNodeId === null ? 'quick' : 'manual';
  vedo().resetGoogleEgressFailoverState();
  // Comes before the profile is requested, so a backoff costs the service no further call.
  if (isHeldBack(context, { selectedNodeId, autoPickedNodeId }, attempt)) return null;
  // Noted only past the gate, so a round that was held back does not count as issued.
  if (round) actions.noteAutoRecoverRoundIssued();

  const mode = BRAND_FEATURES.connectionMode ? await whileWanted(hydratePreferredRoutingMode()) : 'global';
  // Null when neither the member, the round nor the smart pick has named a node; the built profile
  // then says which one it became.
  const askedNodeId = selectedNodeId ?? autoPickedNodeId;
  const target = { nodeId: askedNodeId, intent: held.memberConnectIntent };
  const built = await whileWanted(buildMemberProfile(target, { userStart: true }, mode));
  // The service has delivered a profile, so an earlier pending notice no longer applies.
  store.set({ memberPendingUi: null });
  actions.resetVpn413Session(attemptId);

  // Taken after the profile is built, so times measured from here leave out the node pick and the
  // request.
  const openStartedAtMs = clock.now();
  const road = {
    origin: 'first_connect',
    reapTag: 'first_connect_cancelled_post_open',
    rollbackTag: 'open_rollback',
    resetsStack: true,
  } as const;
  // The check is passed along as well, so the opening itself can notice a stop and answer
  // "cancelled".
  if ((await openMemberTunnel(built, road, isWanted)) === 'cancelled') throw new ConnectCancelled();
  if (!isWanted()) throw new ConnectCancelled();
  return { built, askedNodeId, openStartedAtMs };
}

/** Shows the new tunnel and puts everything in place that looks after it. */
function settle({ store, held, actions }: DashboardContext, session: Session, attempt: Attempt): void {
  const { built, askedNodeId, openStartedAtMs } = session;
  const { attemptId, round, preflightPrePromise } = attempt;
  const { nodeId, routingMode } = built;
  // The order matters: the store shows the tunnel first, and the steps after it start from that
  // state. nodeId is the node of the profile, which can differ from askedNodeId; syncMemberNodeUi
  // is given both for that reason.
  const steps = [
    () => store.set({ isVpnConnected: true, reconnectState: 'connected', memberConnectedNodeId: nodeId }),
    actions.armMemberReconnect,
    actions.takeMemberReticket,
    () => actions.scheduleMemberTicketRenewal(built),
    () => actions.noteMemberRtEvent('connected', { nodeId }),
    actions.installMemberHandlers,
    () => actions.syncMemberNodeUi(askedNodeId, nodeId, 'first_connect_fallback', true),
    () => actions.markEffectiveMode(routingMode, 'first_connect', attemptId),
    () => {
      // Set before the listener is attached, so the flag is already up when the first reading
      // arrives.
      held.trafficResetExpected = true;
      void actions.attachTrafficListener();
    },
    () => (round ? logAutoRecover({ nodeId }, { outcome: 'succeeded' }) : actions.resetAutoRecoverRounds()),
    () => actions.armMemberPoolSample(nodeId, openStartedAtMs),
    () => actions.armVpn609PublicIpRefetch('first_connect'),
    () => actions.probeContentPlane({ nodeId, protocol: 'sk6', trigger: 'first-connect' }),
    () => actions.runPostVpnDiagnosticAndMaybeAutoSwitch(nodeId, { preflightPrePromise, userId: 0, openStartedAtMs }),
  ];
  // Each step has its own try, so one that throws does not keep the rest from running. Only errors
  // thrown directly are caught here, not a later rejection of work that a step has started.
  for (const step of steps) {
    try {
      step();
    } catch (error) {
      // The tunnel is up, and must be shown as up whatever else fails.
      logApp('error', 'member 連線後置步驟失敗', { errorMessage: errorMessage(error) });
    }
  }
}

/** Without member sign-in: the row that was picked, or else the nearest one. */
function rowToConnect({ store, held, inputs }: DashboardContext): number {
  const { ipList, selectedRegion } = store.get();
  // A row the member picked is kept. With row 3 selected and row 7 the fastest, a start without a
  // pick goes to 7, and one after a pick stays on 3. Without a fastest row the selected one is
  // used.
  const bestId = held.userPickedRegion ? null : pickLowestLatencyRegionId(ipList, inputs.get().latencies.latencyMap);
  if (bestId === null || bestId === selectedRegion) return selectedRegion;
  logApp('info', 'handleStart: 未手動選節點，自動連最低延遲節點', { bestId, previousSelectedRegion: selectedRegion });
  return bestId;
}

export const connectFlow: Flow<'handleStart' | 'handleStartMember'> = (context) => {
  const { store, held, actions } = context;
  return {
    async handleStart() {
      if (!held.isMounted) return;
      const round = held.autoRecoverPending;
      // Cleared as soon as it is read, so the next tap is not mistaken for this round.
      held.autoRecoverPending = null;
      if (!round) actions.cancelMemberAutoRecover('manual_connect');
      // Returns before the try block. Otherwise its finally would clear the busy flag that belongs
      // to the operation still running.
      if (store.get().isVpnBusy) return logAutoRecover(round, { outcome: 'cancelled', reason: 'busy_on_start' });
      store.set({ isVpnBusy: true });
      // Not awaited, so a slow version check does not delay the connect.
      void noteVersion(store.get().selectedRegion);
      try {
        if (BRAND_FEATURES.memberAuthEnabled) await actions.handleStartMember(round);
        else await actions.runVpnOperation(() => actions.startVpnForRegion(rowToConnect(context)));
      } finally {
        store.set({ isVpnBusy: false });
        actions.requestVpn413Reevaluation('start');
      }
    },

    async handleStartMember(round) {
      // Created before anything is awaited, so a stop during the very first step is noticed too.
      const isWanted = watchForStop(held);
      held.concurrentLimitToastShown = false;
      store.set({ memberPendingUi: null });
      const attemptId = beginStartFailureAttempt();
      // Started while no new tunnel is up and not awaited, so it describes the network beforehand
      // without slowing the connect. A failure becomes null, and settle passes the promise on to
      // the diagnostic that follows.
      const preflightPrePromise = actions.runPreflightDiagnostic('pre-vpn')?.catch(() => null);
      const attempt = { attemptId, round, preflightPrePromise, isWanted };
      try {
        const session = await connect(context, attempt);
        // Null means a backoff held the connect back. The member has already been told, so this is
        // not a failure.
        if (!session) return;
        // A screen that has closed arms nothing: the next one takes the tunnel over, and finds its node here.
        recordExitSnapshot({ nodeId: session.built.nodeId });
        if (held.isMounted) settle(context, session, attempt);
      } catch (error) {
        // Any error counts as a cancel once the connect is unwanted, since a stop can make a
        // running step fail with an error of its own. The member then sees no failure message for
        // something he ended himself.
        if (error instanceof ConnectCancelled || !isWanted()) {
          logApp('info', 'member 連線已取消', { attempt: attemptId });
          store.set({ isVpnConnected: false, memberConnectedNodeId: null });
        } else {
          await tellConnectFailure(context, error, attemptId, round);
        }
      }
    },
  };
};
