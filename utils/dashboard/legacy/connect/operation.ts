import { getConnectReachabilitySnapshot } from '@/utils/backend/connect-reachability';
import { errorMessage } from '@/utils/common/check';
import { isQuotaExhaustedBusinessError, quotaExhaustedUserMessage } from '@/utils/connection-manager';
import { reportConnectivity } from '@/utils/connectivity-reporter';
import { logApp } from '@/utils/logger';
import { autoReport } from '@/utils/logs/auto-report';
import {
  beginStartFailureAttempt,
  claimStartFailureReport,
  classifyAndroidStartFailure,
  formatStartFailureStatus,
} from '@/utils/telemetry/start-failure';
import { vedo } from '@/utils/tunnel/engine';
import { extractNativeErrorReason } from '@/utils/tunnel/native-error';
import { explainPermission } from '../../connect/permission';
import type { DashboardContext } from '../../context';
import { shouldShowVendorRejectBanner, showVendorReject, vendorRejectOf } from './vendor-reject';

const LONGEST_LOGGED_STACK = 500;

interface VpnOperationOptions {
  /** For a failure that has no better words. */
  failureToast?: string;
  logLabel?: string;
  /** Of the automatic log report; otherwise it names the kind of the failure. */
  reportStatus?: string;
}

async function tellFailure(context: DashboardContext, error: unknown, attemptId: string, options: VpnOperationOptions) {
  const { store, inputs } = context;
  const { failureToast = 'VPN 連線失敗，請稍後重試或切換節點', logLabel = 'VPN 啟動失敗', reportStatus } = options;
  vedo().noteConnectAttemptFailed();
  const lastError = errorMessage(error);
  const native = extractNativeErrorReason(error);
  const { errorReason, deviceClass } = native;
  const { backendFetchAllExhausted } = getConnectReachabilitySnapshot();
  const category = classifyAndroidStartFailure(error, native, { backendFetchAllExhausted });
  logApp('error', logLabel, {
    errorMessage: lastError,
    errorStack: error instanceof Error ? error.stack?.slice(0, LONGEST_LOGGED_STACK) : null,
    platform: 'android',
    ...vendorRejectOf(native),
    startFailureCategory: category,
    startFailureAttemptId: attemptId,
  });
  if (claimStartFailureReport(attemptId)) {
    const vpnStatus = reportStatus ?? formatStartFailureStatus('android', category);
    void autoReport({ vpnStatus, lastError });
  }
  if (errorReason !== 'unknown_native_reject') {
    const nodeId = Math.max(store.get().selectedRegion, 0);
    reportConnectivity({ nodeId, eventType: 'connect_fail', errorCode: `vendor_reject:${errorReason}:${deviceClass}` });
  }

  if (category === 'permission') inputs.get().showToast(await explainPermission('kelo_legacy', error, native), 'error');
  else if (shouldShowVendorRejectBanner(errorReason)) showVendorReject(context, vendorRejectOf(native));
  // Neither patience nor another node would help.
  else if (isQuotaExhaustedBusinessError(error)) inputs.get().showToast(quotaExhaustedUserMessage(error), 'error');
  else inputs.get().showToast(failureToast, 'error');
}

/** Tells the user and the support when the operation fails. */
export async function runVpnOperation(
  context: DashboardContext,
  operation: () => Promise<unknown>,
  options: VpnOperationOptions = {},
): Promise<void> {
  const { store, clock } = context;
  const attemptId = beginStartFailureAttempt();
  vedo().beginVpnConsentManualAttempt();
  store.set({ connectStartTime: clock.now(), vendorReject: null });
  try {
    await operation();
  } catch (error) {
    await tellFailure(context, error, attemptId, options);
  } finally {
    store.set({ connectStartTime: null });
  }
}
