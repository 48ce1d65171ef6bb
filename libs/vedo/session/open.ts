import { boxModule } from '@/platform/native-modules';
import { logApp } from '@/utils/logger';
import { autoReport } from '@/utils/logs/auto-report';
import type { OpenOrigin, TunSelfcheckPath } from '@/utils/tunnel/engine';
import { nativeAnswer } from '../native-answer';
import { isConsentFailure, type Consent } from './consent';
import { nativeFailure, type NativeFailure } from './native-failure';
import type { StrayTunnelGuard } from './stray-tunnel';

async function openNative(strays: StrayTunnelGuard): Promise<unknown> {
  const box = boxModule();
  if (!box?.boxOpen) throw new Error('native boxOpen unavailable');
  const opening = box.boxOpen();
  strays.watch(opening);
  try {
    return await nativeAnswer(opening, 'VPN start');
  } catch (error) {
    strays.giveUp(opening);
    throw error;
  }
}

function reportFailure({ message, nativeReason }: NativeFailure, origin: OpenOrigin | null): void {
  logApp('error', '[VEdo] open failed', { origin, error: message, errorReason: nativeReason.errorReason });
  void autoReport({ vpnStatus: 'connect_failed', lastError: message });
}

/** `opened` is called before the open resolves, whenever a tunnel came up. */
export function createOpen(
  consent: Consent,
  strays: StrayTunnelGuard,
  opened: (path: TunSelfcheckPath, origin: OpenOrigin | null) => void,
) {
  async function openOnce(path: TunSelfcheckPath, origin: OpenOrigin | null): Promise<unknown> {
    try {
      const answer = await openNative(strays);
      opened(path, origin);
      return answer;
    } catch (error) {
      const failure = nativeFailure(error);
      if (!isConsentFailure(failure)) reportFailure(failure, origin);
      throw failure;
    }
  }

  /** Opens the tunnel with the loaded profile. A missing consent is asked for once. */
  return async function open(origin: OpenOrigin | null): Promise<unknown> {
    try {
      return await openOnce('open', origin);
    } catch (failure) {
      const { granted } = await consent.handleVpnConsentError(failure, 'manual');
      if (!granted) throw failure;
      return openOnce('consent_retry', origin);
    }
  };
}
