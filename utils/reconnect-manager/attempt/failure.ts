/*
 * Turns a failed attempt into counts, and several of them into conclusions about the node. The
 * error is sorted into server name block, missing consent or outage, and the episode's tally keeps
 * the sums. Conclusions are drawn in a separate, later call, so a rotation whose old tunnel still
 * works can be counted without blaming the node.
 */
import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { autoReport } from '@/utils/logs/auto-report';
import { vedo } from '@/utils/tunnel/engine';
import { markNodeDown, reportFallbackSwitch } from '../reports';
import type { Run } from '../run';
import type { Supervision } from '../supervision';
import type { ReconnectTrigger, VpnConsentMeta } from '../types';
import { extractVpnConsentMeta, isSniBlockSignature } from './classify';

/** Only the user can give the consent, so the episode ends with its next scheduling. */
function giveUpForConsent(supervision: Supervision, meta: VpnConsentMeta, lastError: string): void {
  const { vpnConsentFailures } = supervision.episode.tally.counts;
  const { errorReason, consentConfirmed, consentDecision, consentReasonSource } = meta;
  // The tally must already hold this failure, so that the first one reads 1 here. Later ones are
  // only logged, which keeps the user from being prompted again and again.
  if (vpnConsentFailures === 1) {
    void autoReport({ vpnStatus: 'start_failed:android:permission', lastError });
    // An undefined consentConfirmed still prompts; only an explicit false holds the prompt back.
    const wantsPrompt = consentConfirmed !== false && consentDecision !== 'legacy_native_self_routed';
    if (wantsPrompt) supervision.tell((to) => to.onVpnConsentRequired?.(errorReason, meta));
  }
  logApp('warn', '[ReconnectManager] VPN-128 primaryBlocker=vpn_consent_required — 短路到 terminal 停 churn', {
    vpnConsentFailures,
    errorReason,
    consentConfirmed,
    consentDecision,
    consentReasonSource,
  });
  supervision.episode.tally.spendAttempts();
}

export function countFailure({ supervision, outage }: Run, error: unknown, trigger: ReconnectTrigger): void {
  const { tally } = supervision.episode;
  const message = errorMessage(error);
  const isTlsBlock = isSniBlockSignature(message);
  const consent = extractVpnConsentMeta(error);
  vedo().noteConnectAttemptFailed();
  // An outage is known by identity: the error must be the very object that the run holds, not one
  // with the same message.
  tally.noteFailure({ isTlsBlock, lacksConsent: consent !== null, isOutage: error === outage });
  if (consent) giveUpForConsent(supervision, consent, message);
  const { attemptCount: attempt, consecutiveFailures, tlsBlockedFailures } = tally.counts;
  logApp('error', '[ReconnectManager] 重連失敗', {
    attempt,
    consecutiveFailures,
    tlsBlockedFailures,
    isTlsBlock,
    error: message,
    trigger,
  });
}

/** Draws the conclusions from several failures in a row. */
export function blameNode(supervision: Supervision, lastError: string): void {
  const { kept, episode } = supervision;
  const { tally } = episode;
  // Null means that there is nothing to conclude yet. A count of 3 gives a code ending in
  // "recommended_3". There is no return afterwards, so one failure can lead to both conclusions.
  const tlsBlockedFailures = tally.takeTlsBlocks();
  if (tlsBlockedFailures !== null) {
    const facts = { nodeId: kept.nodeId, tlsBlockedFailures, lastError };
    logApp('warn', '[ReconnectManager] AB-Q4 SNI-block 偵測：建議切換 backupDomains', facts);
    reportFallbackSwitch(kept, { errorCode: `sni_blocked_rotation_recommended_${tlsBlockedFailures}` });
  }
  const failures = tally.takeNodeFailures();
  if (failures !== null) markNodeDown(supervision, failures, `node_down_${failures}_failures`);
}
