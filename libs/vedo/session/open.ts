/*
 * Starts the tunnel through the native part and, when that fails for want of consent, asks for it
 * and tries a second time. Each attempt hands its native promise to the stray-tunnel guard before
 * waiting on it, so a start that outlives the wait can still be dealt with. A failure is converted
 * once, logged unless it is about consent, and thrown on to the caller.
 */
import { boxModule } from '@/platform/native-modules';
import { logApp } from '@/utils/logger';
import { autoReport } from '@/utils/logs/auto-report';
import { claimStartFailureReport } from '@/utils/telemetry/start-failure';
import type { OpenOptions, OpenOrigin, TunSelfcheckPath } from '@/utils/tunnel/engine';
import { isConsentFailure } from '@/utils/tunnel/native-error';
import { nativeAnswer } from '../native-answer';
import type { Consent } from './consent';
import { nativeFailure, type NativeFailure } from './native-failure';
import type { StrayTunnelGuard } from './stray-tunnel';

async function openNative(strays: StrayTunnelGuard): Promise<unknown> {
  const box = boxModule();
  if (!box?.boxOpen) throw new Error('native boxOpen unavailable');
  const opening = box.boxOpen();
  // Must come before the wait, and with this very promise: the guard tells an old open from a
  // newer one by comparing promise objects.
  strays.watch(opening);
  try {
    return await nativeAnswer(opening, 'VPN start');
  } catch (error) {
    // A plain refusal lands here as well as a wait that ran out; in the second case the engine may
    // still finish the open, and the guard then closes it unless a newer one is wanted.
    strays.giveUp(opening);
    throw error;
  }
}

function noteFailure({ message, nativeReason }: NativeFailure, { origin, isReported }: OpenOptions): void {
  logApp('error', '[VEdo] open failed', { origin: origin ?? null, error: message, errorReason: nativeReason.errorReason });
  // Many fail in a row when the network is poor, and each report is an upload.
  if (isReported || !claimStartFailureReport(`open_failed:${Date.now()}`)) return;
  // Not awaited, so the caller gets the failure without waiting for the upload.
  void autoReport({ vpnStatus: 'connect_failed', lastError: message });
}

/** `opened` is called before the open resolves, whenever a tunnel came up. */
export function createOpen(
  consent: Consent,
  strays: StrayTunnelGuard,
  opened: (path: TunSelfcheckPath, origin: OpenOrigin | null) => void,
) {
  async function openOnce(path: TunSelfcheckPath, options: OpenOptions): Promise<unknown> {
    try {
      const answer = await openNative(strays);
      opened(path, options.origin ?? null);
      return answer;
    } catch (error) {
      const failure = nativeFailure(error);
      if (!isConsentFailure(failure)) noteFailure(failure, options);
      throw failure;
    }
  }

  /** Opens the tunnel with the loaded profile. A missing consent is asked for once. */
  return async function open(options: OpenOptions = {}): Promise<unknown> {
    try {
      return await openOnce('open', options);
    } catch (failure) {
      const { granted } = await consent.handleVpnConsentError(failure, 'manual');
      if (!granted) throw failure;
      // A failure of this attempt goes straight to the caller, which keeps the retry to one.
      return openOnce('consent_retry', options);
    }
  };
}
