/*
 * Carries out one switch of a running tunnel, to another node or to another routing mode.
 * performMemberSwitch records the attempt, begins a run, marks the target in the store and passes
 * control to move, which builds a profile and then opens it. The attempt object is shared along
 * the way: move sets its committed flag, and the abort log and the failure reports read it. An
 * ending is one of three: success told to the member, a stop that names its place, or an error
 * handled in the catch.
 */
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import type { BuiltMemberProfile } from '@/utils/member-connection/connect';
import { renewProbeScope } from '@/utils/member-connection/open';
import { MODE_SWITCHING_TOAST, ROUTING_MODE_COPY } from '@/utils/routing/mode';
import { beginStartFailureAttempt } from '@/utils/telemetry/start-failure';
import type { DashboardContext } from '../context';
import type { Run } from '../rebuild/rebuild';
import { sessionRoutingMode } from '../state';
import { reportSwitchFailure, tellSwitchFailure } from './failure';
import { choiceAfter, type SwitchAttempt, type SwitchOrder } from './order';
import { buildInRounds, switchFailureCode } from './rounds';
import { setPreferredMode } from './routing-mode';

/**
 * Quick and manual picks share one road, so only a change of mode is told apart by it.
 */
const roadOf = ({ intent }: SwitchOrder) => (intent === 'mode_switch' ? intent : 'node_switch');

/**
 * A manual pick gives the reason "switch_manual", while "mode_switch" stays as it is and gets no
 * second prefix.
 */
const storyOf = ({ order, attemptId }: SwitchAttempt, fromNodeId: number | null) => ({
  reason: order.intent === 'mode_switch' ? order.intent : `switch_${order.intent}`,
  fromNodeId,
  askedNodeId: order.nodeId,
  isByMember: order.isByMember,
  attemptId,
});

function tellSuccess(context: DashboardContext, attempt: SwitchAttempt, built: BuiltMemberProfile): void {
  const { store, inputs } = context;
  const { order, attemptId, from } = attempt;
  const { nodeId, routingMode } = built;
  logApp('info', 'member 切换节点成功', { nodeId, attempt: attemptId });
  if (order.intent === 'mode_switch') {
    // Saved only after the open has succeeded, and from the built profile, so a failed switch
    // leaves the preference alone.
    setPreferredMode(context, routingMode);
    fireMarker('vpn93-mode-switch', { phase: 'success', from, to: routingMode, committed: true, attempt: attemptId });
    return inputs.get().showToast(ROUTING_MODE_COPY[routingMode].switched, 'success');
  }
  // The service may have given another node. The member's own pick stays what he picked.
  store.set({ choice: choiceAfter(order.intent === 'manual' ? order : { ...order, nodeId }) });
  inputs.get().showToast('已切换节点', 'success');
}

/** Answers where a stop overtook the switch; null when it went through. */
async function move(context: DashboardContext, attempt: SwitchAttempt, run: Run): Promise<string | null> {
  const { order } = attempt;
  const built = await buildInRounds(context, attempt, run);
  if (!built) return 'before_round';
  // The build was awaited, so a stop may have come meanwhile; no open is begun then.
  if (run.stoppedBy()) return 'after_build';

  // Stands when the open ends without success and onCancel has named no place.
  let stoppedAt = 'after_open';
  const isOpen = await run.open(built, storyOf(attempt, context.store.get().memberConnectedNodeId), {
    onStep(step) {
      if (step === 'set_profile') renewProbeScope(roadOf(order), order.nodeId);
    },
    onProfileSet() {
      // Kept on the attempt and not in a local, so that the catch of the caller can still read it
      // after a throw.
      attempt.committed = true;
    },
    onCancel(at) {
      stoppedAt = at;
    },
  });
  if (!isOpen) return stoppedAt;
  tellSuccess(context, attempt, built);
  return null;
}

/** Moves the running tunnel to another node or routing mode. Never rejects. */
export async function performMemberSwitch(context: DashboardContext, order: SwitchOrder): Promise<void> {
  const { store, inputs, rebuild } = context;
  const pendingTarget = order.intent === 'mode_switch' ? order.mode : null;
  const attempt: SwitchAttempt = {
    order,
    attemptId: order.attemptId ?? beginStartFailureAttempt(),
    from: store.get().effectiveRoutingMode ?? 'none',
    to: pendingTarget ?? sessionRoutingMode(store.get()),
    round: 0,
    committed: false,
  };
  const release = () => store.set({ memberSwitchTarget: null, pendingTarget: null });
  const run = rebuild.begin(roadOf(order), { release });
  store.set({ memberSwitchTarget: order.nodeId, pendingTarget, reconnectState: 'reconnecting' });
  if (pendingTarget) inputs.get().showToast(MODE_SWITCHING_TOAST, 'info');

  function noteSwitchAborted(at: string, code: string | null = null): void {
    if (run.stoppedBy() !== 'user_stop') return;
    const { round, committed, attemptId: switchAttempt } = attempt;
    const { nodeId } = order;
    logApp('info', '[VPN592] switch.aborted_by_user', { at, round, code, nodeId, committed, switchAttempt });
  }

  try {
    const stoppedAt = await move(context, attempt, run);
    if (stoppedAt) noteSwitchAborted(stoppedAt);
  } catch (error) {
    // An error that surfaces after the member's own stop is logged as an abort and not reported as
    // a failure. After another kind of stop it is reported, but the member is not told.
    if (run.stoppedBy() === 'user_stop') return noteSwitchAborted('catch', switchFailureCode(error));
    reportSwitchFailure(attempt, error);
    if (!run.stoppedBy()) tellSwitchFailure(context, attempt, error);
  } finally {
    run.end();
  }
}
