import { boxEvents } from '@/platform/native-modules';
import { CAPTIVE_ACTION_TAG, captivePortalState } from '@/utils/captive-portal';
import { asFiniteNumber, asRecord, type JsonRecord } from '@/utils/common/check';
import type { Stop } from '@/utils/common/timers';
import { connectionManager } from '@/utils/connection-manager';
import { receiveNativeFireMarker } from '@/utils/fire-marker';
import { askNative } from '../native-service';
import { unbindProcessFromNetwork } from '../process-binding';
import type { Supervision } from '../supervision';
import { checkAfterNetworkSwitch } from '../triggers';

/** The app's start relays this one on every lane. */
const START_PHASE_TAG = 'android-box-start-phase-timing';

/** While a portal is there no attempt is made, and nothing else need tell that it has gone. */
function hearOfPortal(supervision: Supervision, action: JsonRecord): void {
  const heldAttemptsBack = captivePortalState.getPhase() === 'confirmed';
  captivePortalState.receiveNativeCaptiveAction(action);
  if (heldAttemptsBack && captivePortalState.getPhase() === 'idle') checkAfterNetworkSwitch(supervision);
}

function relayMarker(supervision: Supervision, tag: unknown, ctx: JsonRecord): void {
  if (typeof tag !== 'string' || tag === START_PHASE_TAG) return;
  receiveNativeFireMarker(tag, ctx);
  if (tag === CAPTIVE_ACTION_TAG) hearOfPortal(supervision, ctx);
}

/** The user has turned on another app's VPN, or ours off in the phone's settings. That is as good as a stop of his own. */
function giveWay(supervision: Supervision): void {
  supervision.stop();
  void connectionManager.disconnect();
}

/** Any other stopped tunnel is only noted: a reconnect from here would fight whoever stopped it. */
export function subscribeEngineEvents(supervision: Supervision): Stop {
  const subscription = boxEvents()?.addListener('VPNLifecycle', (payload) => {
    const { event, reason, tag, ctx, isConnected, tunMtu } = asRecord(payload) ?? {};
    if (event === 'fire_marker') relayMarker(supervision, tag, asRecord(ctx) ?? {});
    // Bound to a tunnel that has gone, the app could not even ask for the ticket of the next.
    if (event === 'vpn_stopped') void unbindProcessFromNetwork({ trigger: 'vpn_stopped' });
    if (event === 'vpn_stopped' && reason === 'revoked') return giveWay(supervision);
    if (event !== 'vpn_service_alive' && event !== 'vpn_stopped') return;
    supervision.nativeAlive = {
      isConnected: isConnected === true,
      tunMtu: asFiniteNumber(tunMtu) ?? 0,
      takenAt: Date.now(),
    };
  });
  captivePortalState.ensureSubscribed();
  void askNative('startAliveHeartbeat');
  return () => {
    subscription?.remove();
    void askNative('stopAliveHeartbeat');
  };
}
