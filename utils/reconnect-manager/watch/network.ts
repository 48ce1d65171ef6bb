import { currentAppState } from '@/platform/app-state';
import { systemClock } from '@/utils/common/clock';
import { createTimerSlot, type Stop } from '@/utils/common/timers';
import { abortInflightTicketCalls } from '@/utils/connection-manager';
import { logApp } from '@/utils/logger';
import { getNetInfoModule, type NetworkReading } from '@/utils/network-state';
import { resetOnNetworkChange } from '@/utils/outbound-ban-list';
import { resetSlowProxyDropListOnNetworkChange } from '@/utils/slow-proxy-drop-list';
import { runOemNetInfoProbeAndLog } from '@/utils/telemetry/oem-network';
import type { Supervision } from '../supervision';
import { checkAfterNetworkSwitch } from '../triggers';
import { isTunnelTaken } from '../tunnel-taken';
import type { ReconnectState } from '../types';

const OFFLINE_CONFIRM_MS = 2_000;
const OEM_PROBE_GAP_MS = 1_000;
const CHECKS_APART_MS = 3_000;
const HANDOVER_STATES: readonly ReconnectState[] = ['connected', 'reconnecting', 'failed'];

/** `onHandover` hears that the phone has changed networks under the tunnel. */
export function subscribeNetInfo(supervision: Supervision, onHandover: () => void): Stop {
  const network = getNetInfoModule();
  const offlineTimer = createTimerSlot(systemClock);
  const checkTimer = createTimerSlot(systemClock);
  let isOffline = false;
  let lastOemProbeAt = -Infinity;
  let lastCheckAt = -Infinity;

  function probeOem(): void {
    if (Date.now() - lastOemProbeAt < OEM_PROBE_GAP_MS) return;
    lastOemProbeAt = Date.now();
    const previousStable = supervision.lastNetworkType ?? '';
    void runOemNetInfoProbeAndLog({ stateTransition: 'netinfo-event', treatCn: false, previousStable });
  }

  /** A handover passes through "no network" too, so the loss counts only when a later look finds it again. */
  async function confirmLoss(): Promise<void> {
    const reading = await network?.fetch().catch(() => null);
    if (reading?.isConnected !== false || !isOffline || supervision.hasEnded) return;
    logApp('warn', '[ReconnectManager] network lost', { state: supervision.state });
    supervision.episode.withdrawAttempt();
    // The network's return must lead to a check, since no attempt is waiting any more.
    lastCheckAt = -Infinity;
    abortInflightTicketCalls('underlay_lost');
  }

  function checkNow(): void {
    // A pause for a login page often ends in a change of network, and its resume knows nothing of that.
    if (isTunnelTaken()) return checkTimer.set(CHECKS_APART_MS, checkNow);
    lastCheckAt = Date.now();
    if (!isOffline) checkAfterNetworkSwitch(supervision);
  }

  /** Soon after the last check the next is put off, never dropped: the last knows nothing of the newest network. */
  function check(): void {
    const sinceMs = Date.now() - lastCheckAt;
    // In a pocket the timer would stand still.
    const isTooSoon = sinceMs >= 0 && sinceMs < CHECKS_APART_MS && currentAppState() === 'active';
    if (isTooSoon) return checkTimer.set(CHECKS_APART_MS - sinceMs, checkNow);
    checkTimer.clear();
    checkNow();
  }

  function onReading({ type, isConnected }: NetworkReading): void {
    const wasOffline = isOffline;
    const isNewType = supervision.lastNetworkType !== null && type !== supervision.lastNetworkType;
    probeOem();
    supervision.lastNetworkType = type;
    isOffline = isConnected === false;
    if (!isOffline) offlineTimer.clear();
    else if (!wasOffline) offlineTimer.set(OFFLINE_CONFIRM_MS, () => void confirmLoss());

    if (isNewType && HANDOVER_STATES.includes(supervision.state)) {
      onHandover();
      void resetOnNetworkChange();
      resetSlowProxyDropListOnNetworkChange();
    }
    const wantsCheck = isNewType || wasOffline || (supervision.state === 'failed' && isConnected === true);
    if (wantsCheck && !isOffline) check();
  }

  const unsubscribe = network?.addEventListener(onReading);
  return () => {
    unsubscribe?.();
    offlineTimer.clear();
    checkTimer.clear();
  };
}
