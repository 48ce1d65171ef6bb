import { onAppStateChange } from '@/platform/app-state';
import { setApiRouteVpnUp } from '@/utils/backend-fetch';
import { BRAND_FEATURES } from '@/utils/brand';
import type { Clock, Timer } from '@/utils/clock';
import { recordExitSnapshot } from '@/utils/exit-snapshot';
import { logApp } from '@/utils/logger';
import { deriveKeloQuotaTeardown, shouldTeardownPeriodQuota } from '@/utils/quota';
import { reconnectManager } from '@/utils/reconnect-manager';
import { currentBrand } from '@/utils/runtime-config';
import { memberAccountOf } from './account';
import { KELO_QUOTA_EXHAUSTED_TOAST } from './connect-gate';
import type { DashboardContext } from './context';
import { currentQuotaView, decisiveFreeTraffic, isPeriodQuotaActive } from './derived';
import { followVisibleLabel } from './label-transitions';
import { liveMounts } from './mounts';
import type { DashboardState } from './state';

type Stop = () => void;

const TICK_MS = 1_000;
const TRAFFIC_REFRESH_MS = 30_000;
/** A phone's timers reach no further than some days, and its clock may be set meanwhile. */
const LONGEST_WAIT_MS = 3_600_000;

function every(ms: number, work: () => void, clock: Clock): Stop {
  let timer: Timer;
  const arm = () => {
    timer = clock.setTimer(() => {
      arm();
      work();
    }, ms);
  };
  arm();
  return () => clock.clearTimer(timer);
}

/** Runs the work once the time has come. */
function at(time: number, work: () => void, clock: Clock): Stop {
  let timer: Timer | null = null;
  const cancel = () => {
    if (timer !== null) clock.clearTimer(timer);
    timer = null;
  };
  const tick = () => {
    cancel();
    const leftMs = time - clock.now();
    if (leftMs <= 0) work();
    else timer = clock.setTimer(tick, Math.min(leftMs, LONGEST_WAIT_MS));
  };
  tick();
  const stopListening = onAppStateChange((state) => state === 'active' && tick());
  return () => {
    cancel();
    stopListening();
  };
}

/**
 * What follows from a change, whoever made it. The order counts: a new connection has its
 * number before anybody asks whether a reading is recent enough to end it, and the member sees
 * the failure before its tunnel is taken down.
 */
export function startReactions(context: DashboardContext): Stop {
  const { store, held, clock, inputs, actions } = context;
  const stops: Stop[] = [];
  const on = <T>(select: (state: Readonly<DashboardState>) => T, effect: (value: T) => void) =>
    void stops.push(store.watch(select, effect));

  /** Keeps work going while there is a value, anew for each one. */
  function during<T>(select: (state: Readonly<DashboardState>) => T | null, begin: (value: T) => Stop): void {
    let end: Stop | null = null;
    on(select, (value) => {
      end?.();
      end = value === null ? null : begin(value);
    });
    stops.push(() => end?.());
  }
  const whenConnected = ({ isVpnConnected }: Readonly<DashboardState>) => isVpnConnected || null;

  function closeForQuota(): void {
    reconnectManager.stop();
    // The member was told, and the next reading decides anew.
    actions.closeVpn('quota_expired').catch(() => undefined);
  }

  on(
    ({ memberConnectedNodeId }) => memberConnectedNodeId,
    (nodeId) => {
      if (nodeId !== null) recordExitSnapshot({ nodeId });
      actions.clearMemberLineUnavailable(nodeId === null ? 'disconnected' : 'node_changed');
    },
  );

  on(({ isVpnConnected }) => isVpnConnected, setApiRouteVpnUp);

  during(whenConnected, () => {
    const since = clock.now();
    store.set({ connectedSeconds: 0 });
    const stop = every(
      TICK_MS,
      () => store.set({ connectedSeconds: Math.floor((clock.now() - since) / 1000) }),
      clock,
    );
    return () => {
      stop();
      store.set({ connectedSeconds: 0 });
    };
  });

  on(
    ({ isVpnConnected }) => isVpnConnected,
    (isConnected) => {
      if (!isConnected) actions.markEffectiveMode(null, 'disconnect');
    },
  );

  on(
    ({ isVpnConnected }) => isVpnConnected,
    (isConnected) => {
      if (isConnected) held.connectEpoch += 1;
      actions.performFreeTrafficRefresh();
    },
  );
  during(whenConnected, () => every(TRAFFIC_REFRESH_MS, actions.performFreeTrafficRefresh, clock));

  on(
    (state) => {
      const verdict = deriveKeloQuotaTeardown({
        promoCodeBrand: BRAND_FEATURES.promoCode,
        isVpnConnected: state.isVpnConnected,
        freeTraffic: decisiveFreeTraffic(state),
        currentEpoch: held.connectEpoch,
        paidVpnAccess: state.subscription?.paidVpnAccessEnabled === true,
      });
      return verdict.teardown ? verdict.reading : null;
    },
    (reading) => {
      if (!reading) return;
      const { epoch: readingEpoch, ...left } = reading;
      logApp('warn', '[VPN-65] kelo 免費額度耗盡（用罄/全部到期）→ 主動斷線', {
        ...left,
        readingEpoch,
        currentEpoch: held.connectEpoch,
        mountSeq: held.mountSeq,
        liveMounts: liveMounts(),
        isFocused: held.isFocused,
        uptimeSinceMountMs: clock.now() - held.mountedAtMs,
      });
      closeForQuota();
    },
  );

  on(
    (state) => {
      const view = currentQuotaView(state);
      const { isVpnConnected, readingEpoch, usageData } = state;
      const periodExhausted = isPeriodQuotaActive(view) && view.exhausted;
      const currentEpoch = held.connectEpoch;
      const ends = shouldTeardownPeriodQuota({ isVpnConnected, periodExhausted, readingEpoch, currentEpoch });
      return ends ? usageData : null;
    },
    (usageData) => {
      if (!usageData) return;
      const { readingEpoch } = store.get();
      const { availableBytes } = currentQuotaView(store.get());
      const data = { readingEpoch, currentEpoch: held.connectEpoch, availableBytes };
      logApp('warn', '[QUOTA] period.exhausted.teardown', data);
      inputs.get().showToast(KELO_QUOTA_EXHAUSTED_TOAST, 'info');
      closeForQuota();
    },
  );

  // By its text: the same end in a newer reading is not a new end.
  during(
    ({ isVpnConnected, freeTraffic }) => (isVpnConnected && freeTraffic?.nextExpiresAt) || null,
    (endsAt) => {
      const time = Date.parse(endsAt);
      return Number.isNaN(time) ? () => undefined : at(time, actions.performFreeTrafficRefresh, clock);
    },
  );

  on(
    ({ reconnectState }) => reconnectState,
    (reconnectState) => {
      if (reconnectState !== 'failed') return;
      inputs.get().warmResume.cancel();
      if (currentBrand() === 'veltrane' && store.get().overlay === null) store.set({ overlay: 'connError' });
    },
  );

  on(
    ({ reconnectState }) => reconnectState,
    (reconnectState) => {
      if (reconnectState === 'connected' || reconnectState === 'idle') held.failOpenDone = false;
      if (reconnectState !== 'failed' || held.failOpenDone || currentBrand() !== 'veltrane') return;
      held.failOpenDone = true;
      logApp('warn', '[BugB-failopen] kelo 重連耗盡 → 拆除死隧道 fail-open');
      void actions.handleStop();
    },
  );

  stops.push(followVisibleLabel(context));

  stops.push(
    inputs.watch(
      ({ token }) => memberAccountOf(token),
      (account) => {
        actions.resetPnfStreak(account === null ? 'logout' : 'account_changed');
        held.entitlementGainState = null;
      },
    ),
  );

  return () => stops.forEach((stop) => stop());
}
