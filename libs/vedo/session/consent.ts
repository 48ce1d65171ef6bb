/*
 * Decides whether the system's VPN dialog may be shown, shows it, and turns its end into an
 * outcome. A request passes three checks in order: a dialog already open, an earlier refusal, a
 * hidden app. One that meets a hidden app is kept as pending and repeated when the app becomes
 * active.
 */
import { currentAppState } from '@/platform/app-state';
import { boxModule } from '@/platform/native-modules';
import { asRecord, asText, errorMessage } from '@/utils/common/check';
import { LATE } from '@/utils/common/deadline';
import { logApp } from '@/utils/logger';
import type { VpnConsentOrigin, VpnConsentOutcome } from '@/utils/tunnel/engine';
import { isConsentFailure } from '@/utils/tunnel/native-error';
import { dialogAnswer } from './dialog-wait';

const HIDDEN_STATES = ['background', 'inactive'];

const notAsked = (reason: string, deferredFromBackground = false): VpnConsentOutcome => ({
  granted: false,
  launched: false,
  deferredFromBackground,
  reason,
});

/**
 * Never rejects. A missing module, an unusable answer and a thrown error all give launched: false,
 * so none of them counts as a refusal.
 */
async function askSystem(): Promise<VpnConsentOutcome> {
  try {
    const answer = asRecord(await boxModule()?.requireVpnPermissionWithOutcome?.());
    if (!answer) return notAsked('consent_error');
    const granted = answer.granted === true;
    const reason = asText(answer.reason) ?? (granted ? 'granted' : 'vpn_permission_denied');
    return { granted, launched: answer.launched === true, deferredFromBackground: false, reason };
  } catch (error) {
    logApp('error', '[VEdo] VPN consent dialog failed', { error: errorMessage(error) });
    return notAsked('consent_error');
  }
}

/**
 * Shows the system's VPN dialog: one at a time, only while the app is in front, and after a
 * refusal not again before the member starts another attempt.
 */
export function createConsent() {
  let isGranted = false;
  let isRefused = false;
  let inFlight: Promise<VpnConsentOutcome> | null = null;
  let pending: VpnConsentOrigin | null = null;

  async function ask(origin: VpnConsentOrigin): Promise<VpnConsentOutcome> {
    const asking = askSystem();
    // One that comes after all still counts.
    void asking.then(({ granted }) => (isGranted ||= granted));
    const answer = await dialogAnswer(asking);
    const outcome = answer === LATE ? notAsked('consent_error') : answer;
    inFlight = null;
    // Only a dialog that was shown and declined blocks later requests; one whose answer was lost
    // may be asked for again.
    isRefused = outcome.launched && !outcome.granted;
    logApp('info', '[VEdo] VPN consent', { origin, ...outcome });
    return outcome;
  }

  async function requestVpnConsent(origin: VpnConsentOrigin): Promise<VpnConsentOutcome> {
    // Later callers share the open dialog and its outcome, whatever their own origin.
    if (inFlight) return inFlight;
    if (isRefused && origin !== 'manual') return notAsked('suppressed_in_foreground');
    if (HIDDEN_STATES.includes(currentAppState())) {
      // There is one place: a newer deferred request replaces the origin of the older.
      pending = origin;
      return notAsked('deferred_background', true);
    }
    pending = null;
    return (inFlight = ask(origin));
  }

  return {
    requestVpnConsent,
    // Once true it stays true, even if a later dialog is declined.
    isConsentGranted: (): boolean => isGranted,

    /** Asks when the error calls for it and the member has not been asked in this attempt. */
    async handleVpnConsentError(error: unknown, origin: VpnConsentOrigin): Promise<VpnConsentOutcome> {
      // Unlike requestVpnConsent, this lets a refusal stop a manual origin too.
      if (isRefused || !isConsentFailure(error)) return notAsked('suppressed_in_foreground');
      return requestVpnConsent(origin);
    },

    beginVpnConsentManualAttempt(): void {
      if (!inFlight && !pending) isRefused = false;
    },

    handleVpnConsentAppStateChange(state: string): void {
      // The request clears pending before it asks, so the next return to the front does not ask
      // again.
      if (state === 'active' && pending) void requestVpnConsent(pending);
    },
  };
}

export type Consent = ReturnType<typeof createConsent>;
