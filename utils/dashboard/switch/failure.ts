/*
 * Settles a switch that did not succeed, once for the support and once for the member. Both sides
 * derive the same code from the error. For the member everything hinges on whether the engine
 * counts as having the new profile: if not, the old tunnel runs on and a node choice goes back to
 * it; if so, the session is given up and the choice stays with the wanted node.
 */
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { autoReport } from '@/utils/logs/auto-report';
import { CONCURRENT_CONNECTION_LIMIT } from '@/utils/member-api';
import { REFUSALS, resolveMemberPendingUiState } from '@/utils/member-connection/connect';
import { assumeNativeCommitted } from '@/utils/member-connection/open';
import { MODE_SWITCH_FAILED_DISCONNECTED, MODE_SWITCH_FAILED_RESTORED } from '@/utils/routing/mode';
import { claimStartFailureReport } from '@/utils/telemetry/start-failure';
import { APP_VERSION_TOO_OLD, promptUpdateForTooOld, recheckVersion } from '@/utils/version-check';
import type { DashboardContext } from '../context';
import { timedOutStep } from '../rebuild/build';
import { choiceAfter, keepOldNode, STILL_ON_OLD_NODE_TOAST, type SwitchAttempt, type SwitchOrder } from './order';
import { switchFailureCode } from './rounds';

const SYNCING_TOAST = '帐号连接设置同步中 · 仍在原节点';
const SYNCING_TRY_LATER_TOAST = '帐号连接设置同步中 · 仍在原节点，请稍候再试';
const TUNNEL_LOST_TOAST = '切换节点失败，请重试';

/** Tells the support, once for each attempt. */
export function reportSwitchFailure({ order, attemptId, from, to, committed }: SwitchAttempt, error: unknown): void {
  const { nodeId, intent } = order;
  const code = switchFailureCode(error);
  const timeoutStep = timedOutStep(error);
  logApp('warn', 'member 切换节点失败', { code, nodeId, committed, timeoutStep, attempt: attemptId });
  // The warning above is logged on each call; the claim on the attempt id lets just one report
  // through.
  if (!claimStartFailureReport(attemptId)) return;
  const modes = intent === 'mode_switch' ? `, mode=${from}->${to}` : '';
  const lastError = `${code} (nodeId=${nodeId}, committed=${committed}${modes})`;
  void autoReport({ vpnStatus: 'switch_failed:android', lastError });
}

/** The old tunnel still runs; the member hears why it is still that one. */
function explainOldTunnel(context: DashboardContext, order: SwitchOrder, code: string): void {
  const { showToast } = context.inputs.get();
  const { nodeId, intent, isByMember } = order;
  // Tests order.intent and not the local intent, because only that narrows the type to an order
  // that has openedWith. A mode switch stays on its node, so there is no choice to take back.
  if (order.intent !== 'mode_switch') keepOldNode(context, order);
  // A pending sync is told as information, not as an error, and must return before the general
  // toast.
  if (resolveMemberPendingUiState(code, intent).kind === 'syncing') {
    const facts = { node_id: nodeId, outcome: code, switch_intent: intent, committed: false };
    fireMarker('vpn324-switch-pending-ui', { offer_node_switch: false, ...facts });
    return showToast(intent === 'manual' ? SYNCING_TRY_LATER_TOAST : SYNCING_TOAST, 'info');
  }
  // The denial story takes over from here, so no toast is added.
  if (code === CONCURRENT_CONNECTION_LIMIT) return context.actions.denial.noteMemberConcurrentLimit('switch');
  // Does not return: the update prompt comes beside the toast below, and only for a member's own
  // switch.
  if (code === APP_VERSION_TOO_OLD && isByMember) void promptUpdateForTooOld('switch');
  const general = intent === 'mode_switch' ? MODE_SWITCH_FAILED_RESTORED : STILL_ON_OLD_NODE_TOAST;
  showToast(REFUSALS[code]?.text ?? general, 'error');
}

/** Tells the member. A switch that had reached the engine has cost the old tunnel, and ends the session. */
export function tellSwitchFailure(context: DashboardContext, attempt: SwitchAttempt, error: unknown): void {
  const { order, attemptId, from, to } = attempt;
  const isModeSwitch = order.intent === 'mode_switch';
  const code = switchFailureCode(error);
  // The flag alone does not decide; the error is weighed with it. The result, not
  // attempt.committed, steers what follows.
  const committed = assumeNativeCommitted(attempt.committed, error);
  if (isModeSwitch) fireMarker('vpn93-mode-switch', { phase: 'failed', from, to, committed, code, attempt: attemptId });
  if (committed) {
    // The member still wants the node that he was on his way to.
    if (order.intent !== 'mode_switch') context.store.set({ choice: choiceAfter(order) });
    // The choice is stored before this, so a connect that follows the lost session already finds
    // the wanted node.
    context.rebuild.giveUp(error);
    context.inputs.get().showToast(isModeSwitch ? MODE_SWITCH_FAILED_DISCONNECTED : TUNNEL_LOST_TOAST, 'error');
  } else {
    explainOldTunnel(context, order, code);
  }
  if (order.isByMember) recheckVersion('switch_fail');
  else logApp('info', '[VPN599] machine_switch_recheck_skipped', { code });
}
