import { BRAND_FEATURES } from '@/utils/brand';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { decideMemberPendingGate, formatMemberPendingRemainSec } from '@/utils/member-connection/backoff';
import { buildMemberProfile } from '@/utils/member-connection/connect';
import { getCooledMemberNodeIds } from '@/utils/member-connection/node-cooldown';
import { runPreflightDiagnostic } from '@/utils/preflight-diagnostic';
import { hydratePreferredRoutingMode } from '@/utils/routing/mode';
import { beginStartFailureAttempt } from '@/utils/telemetry/start-failure';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../context';
import type { Run } from '../rebuild/rebuild';
import { memberConnectIntent } from '../state';
import { tellConnectFailure } from './failure';
import { logAutoRecover, type AutoRecoverRound } from './round';

/** The member stopped, or his session ended, while the connect was under way. */
class ConnectCancelled extends Error {}

/** The node that a connect asks for; null leaves the choice to the service. */
interface Wish {
  selectedNodeId: number | null;
  autoPickedNodeId: number | null;
  intent: 'quick' | 'manual';
}

/** One try to connect. Without a round, the member has asked for it. */
interface Attempt {
  attemptId: string;
  round: AutoRecoverRound | undefined;
  lostNodeId: number | null;
  run: Run;
}

/** Whether the service asked to be left alone for a while; the member is told for how long. */
function isHeldBack({ store, clock }: DashboardContext, wish: Wish, { round }: Attempt): boolean {
  const gate = decideMemberPendingGate({ ...wish, now: clock.now() });
  if (!gate.blocked) return false;
  const { nodeId, kind, remainMs, waitMs, waitSource, blockedAttempts } = gate;
  const remainSec = formatMemberPendingRemainSec(remainMs);
  store.set({ memberPendingUi: { offerNodeSwitch: false, backoff: { nodeId, remainSec, kind } } });
  fireMarker('vpn336-member-pending-backoff', {
    action: 'blocked',
    target_node: nodeId,
    intent: wish.intent,
    wait_ms: waitMs,
    wait_source: waitSource,
    blocked_attempts: blockedAttempts,
    overridden: false,
    remain_ms: remainMs,
    backoff_kind: kind,
  });
  logAutoRecover(round, { outcome: 'cancelled', reason: 'pending_backoff', backoff_kind: kind, remain_ms: remainMs });
  return true;
}

/** Brings a tunnel up, unless the service wants to be left alone. */
async function connect(context: DashboardContext, attempt: Attempt): Promise<void> {
  const { store, clock, events, actions } = context;
  const { attemptId, round, lostNodeId, run } = attempt;
  const whileWanted = async <T>(work: Promise<T>): Promise<T> => {
    const result = await work;
    // A lost connection may no longer be wanted back.
    if (run.stoppedBy() || (round && !actions.recover.isWanted())) throw new ConnectCancelled();
    return result;
  };

  // Without a picture of the network before the tunnel, the one after it is simply not compared. The picture takes whole
  // pages, loaded past the tunnel, and an outage brings one try of the app's own after the other.
  const preflightPrePromise = round ? Promise.resolve(null) : runPreflightDiagnostic('pre-vpn').catch(() => null);
  // A node that is picked from here on is switched to once the tunnel is up.
  const { nodeId: selectedNodeId } = store.get().choice;
  const intent = memberConnectIntent(store.get());
  if (!round) vedo().beginVpnConsentManualAttempt();
  await whileWanted(vedo().initialize());
  // A lost node that has turned the member away, or carried nothing, is left alone for a while.
  const isFit = lostNodeId !== null && !getCooledMemberNodeIds(clock.now()).includes(lostNodeId);
  const autoPick = async () => (isFit ? lostNodeId : actions.nodes.ensureMemberSmartPickId('quick_connect'));
  const autoPickedNodeId = selectedNodeId === null ? await whileWanted(autoPick()) : null;
  vedo().resetGoogleEgressFailoverState();
  if (isHeldBack(context, { selectedNodeId, autoPickedNodeId, intent }, attempt)) return;
  const mode = BRAND_FEATURES.connectionMode ? await whileWanted(hydratePreferredRoutingMode()) : 'global';
  const askedNodeId = selectedNodeId ?? autoPickedNodeId;
  const target = { nodeId: askedNodeId, intent };
  const built = await whileWanted(buildMemberProfile(target, { userStart: true }, mode));
  // Its limit is there for tunnels that open and soon die. A service that does not answer uses up none.
  if (round) actions.recover.noteRoundIssued();
  store.set({ memberPendingUi: null });
  events.announce('sessionBegins', { attemptId });

  const story = { reason: 'first_connect_fallback', askedNodeId, isByMember: !round, attemptId };
  if (!(await run.open(built, { ...story, preflightPrePromise }))) throw new ConnectCancelled();
  logAutoRecover(round && { nodeId: built.nodeId }, { outcome: 'succeeded' });
}

export async function handleStartMember(
  context: DashboardContext,
  run: Run,
  round: AutoRecoverRound | undefined,
  lostNodeId: number | null,
): Promise<void> {
  const { store, clock } = context;
  store.set({ memberPendingUi: null, connectStartTime: clock.now(), vendorReject: null });
  const attemptId = beginStartFailureAttempt();
  try {
    await connect(context, { attemptId, round, lostNodeId, run });
  } catch (error) {
    const isFailure = !(error instanceof ConnectCancelled) && !run.stoppedBy();
    if (!isFailure) return logApp('info', 'member 連線已取消', { attempt: attemptId });
    context.actions.recover.noteConnectFailed(error);
    await tellConnectFailure(context, error, attemptId, round);
  } finally {
    store.set({ connectStartTime: null });
  }
}
