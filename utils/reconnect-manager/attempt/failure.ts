import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { autoReport } from '@/utils/logs/auto-report';
import { vedo } from '@/utils/tunnel/engine';
import { MAX_ATTEMPTS } from '../limits';
import { markNodeDown, reportFallbackSwitch } from '../reports';
import type { Supervision } from '../supervision';
import type { ReconnectTrigger, VpnConsentMeta } from '../types';
import { extractVpnConsentMeta, isSniBlockSignature } from './classify';

const NODE_DOWN_THRESHOLD = 3;
const SNI_BLOCK_ROTATION_THRESHOLD = 3;

/** Only the user can give the consent, so the episode ends with its next scheduling. */
function giveUpForConsent(supervision: Supervision, meta: VpnConsentMeta, lastError: string): void {
  const { counts } = supervision;
  const { errorReason, consentConfirmed, consentDecision, consentReasonSource } = meta;
  if (counts.vpnConsentFailures === 1) {
    void autoReport({ vpnStatus: 'start_failed:android:permission', lastError });
    const wantsPrompt = consentConfirmed !== false && consentDecision !== 'legacy_native_self_routed';
    if (wantsPrompt) supervision.tell((to) => to.onVpnConsentRequired?.(errorReason, meta));
  }
  logApp('warn', '[ReconnectManager] VPN-128 primaryBlocker=vpn_consent_required — 短路到 terminal 停 churn', {
    vpnConsentFailures: counts.vpnConsentFailures,
    errorReason,
    consentConfirmed,
    consentDecision,
    consentReasonSource,
  });
  counts.attemptCount = MAX_ATTEMPTS;
}

export function countFailure(supervision: Supervision, error: unknown, trigger: ReconnectTrigger): void {
  const { counts } = supervision;
  const message = errorMessage(error);
  const isTlsBlock = isSniBlockSignature(message);
  const consent = extractVpnConsentMeta(error);
  vedo().noteConnectAttemptFailed();
  counts.consecutiveFailures += 1;
  counts.tlsBlockedFailures = isTlsBlock ? counts.tlsBlockedFailures + 1 : 0;
  counts.vpnConsentFailures = consent ? counts.vpnConsentFailures + 1 : 0;
  if (consent) giveUpForConsent(supervision, consent, message);
  logApp('error', '[ReconnectManager] 重連失敗', {
    attempt: counts.attemptCount,
    consecutiveFailures: counts.consecutiveFailures,
    tlsBlockedFailures: counts.tlsBlockedFailures,
    isTlsBlock,
    error: message,
    trigger,
  });
}

/** Draws the conclusions from several failures in a row. */
export function blameNode(supervision: Supervision, lastError: string): void {
  const { counts, kept } = supervision;
  const { tlsBlockedFailures, consecutiveFailures } = counts;
  if (tlsBlockedFailures >= SNI_BLOCK_ROTATION_THRESHOLD) {
    const facts = { nodeId: kept.nodeId, tlsBlockedFailures, lastError };
    logApp('warn', '[ReconnectManager] AB-Q4 SNI-block 偵測：建議切換 backupDomains', facts);
    reportFallbackSwitch(kept, { errorCode: `sni_blocked_rotation_recommended_${tlsBlockedFailures}` });
    counts.tlsBlockedFailures = 0;
  }
  if (consecutiveFailures >= NODE_DOWN_THRESHOLD) {
    markNodeDown(supervision, `node_down_${consecutiveFailures}_failures`);
    counts.consecutiveFailures = 0;
  }
}
