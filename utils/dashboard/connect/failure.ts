import { errorMessage } from '@/utils/common/check';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logApp } from '@/utils/logger';
import { autoReport } from '@/utils/logs/auto-report';
import { CONCURRENT_CONNECTION_LIMIT } from '@/utils/member-api';
import { MemberConnectError, REFUSALS, resolveMemberPendingUiState } from '@/utils/member-connection/connect';
import { showToast as showGlobalToast } from '@/utils/notices/toast';
import {
  claimStartFailureReport,
  classifyAndroidStartFailure,
  formatStartFailureStatus,
} from '@/utils/telemetry/start-failure';
import { isVpnFocusNotReady } from '@/utils/tunnel/consent-focus';
import { extractNativeErrorReason } from '@/utils/tunnel/native-error';
import { APP_VERSION_TOO_OLD, promptUpdateForTooOld, recheckVersion } from '@/utils/version-check';
import type { DashboardContext } from '../context';
import { memberConnectIntent } from '../state';
import { explainPermission } from './permission';
import { logAutoRecover, type AutoRecoverRound } from './round';

/** Waiting does not help against it, as the usual words would have it. */
export const OFFLINE_TOAST = '网络异常，请检查网络后重试';

/**
 * Tells the member, and once for each attempt the support, why a connect failed. Both have heard of a lost connection:
 * a try to bring it back speaks only when the member has to do something.
 */
export async function tellConnectFailure(
  context: DashboardContext,
  error: unknown,
  attemptId: string,
  round: AutoRecoverRound | undefined,
): Promise<void> {
  const { store, inputs, actions } = context;
  const code = error instanceof MemberConnectError ? error.errorCode : 'MEMBER_CONNECT_FAILED';
  const intent = memberConnectIntent(store.get());
  logApp('warn', 'member 連線失敗', { code, intent });
  logAutoRecover(round, { outcome: 'failed', code });

  const pending = resolveMemberPendingUiState(code, intent);
  store.set({ memberPendingUi: pending.kind === 'syncing' ? { offerNodeSwitch: pending.offerNodeSwitch } : null });

  const reason = extractNativeErrorReason(error);
  const category = classifyAndroidStartFailure(error, reason, { backendFetchAllExhausted: false });
  if (!round && claimStartFailureReport(attemptId)) {
    const vpnStatus = formatStartFailureStatus('android', category);
    void autoReport({ vpnStatus, lastError: errorMessage(error) });
  }

  // The gate lets him through for what he no longer has, and each tap would only say that it failed.
  if (code === 'NO_ENTITLEMENT') actions.plan.performFreeTrafficRefresh();

  const { showToast } = inputs.get();
  const refusal = REFUSALS[code];
  if (code === 'MEMBER_NOT_LOGGED_IN') {
    // The end of the sign-in leads to its screen, so the notice is not one of the dashboard's own.
    showGlobalToast('请先登录会员账号', 'error');
    tokenManager.notifyTokenExpired();
  } else if (category === 'permission') {
    const isRefused = reason.consentConfirmed !== false && !isVpnFocusNotReady(error);
    // He is asked again at his next tap, and no try of the app's own can do without.
    if (isRefused) actions.recover.cancelAutoRecover('no_consent');
    const text = await explainPermission('kelo_member', error, reason);
    if (isRefused || !round) showToast(text, 'error');
  } else if (code === CONCURRENT_CONNECTION_LIMIT && !round) {
    actions.denial.noteMemberConcurrentLimit('connect');
  } else if (refusal?.text) {
    showToast(refusal.text, 'error');
    const prompt = code === APP_VERSION_TOO_OLD ? 'update_prompt' : refusal.endsRecovery;
    // A connect that the member did not ask for puts no dialog before him.
    if (round) logApp('info', '[VPN599] auto_recover_prompt_suppressed', { code, prompt, nodeId: round.nodeId });
    else if (code === APP_VERSION_TOO_OLD) void promptUpdateForTooOld('connect');
  } else if (!round) {
    showToast(store.get().isOnline ? '会员连接失败，请稍后重试' : OFFLINE_TOAST, 'error');
  }
  if (round) logApp('info', '[VPN599] auto_recover_recheck_skipped', { code, nodeId: round.nodeId });
  else recheckVersion('connect_fail');
}
