/*
 * Ties the dashboard's state and inputs to what must follow from their changes. Each reaction
 * subscribes to one selected value and returns the function that ends it; startReactions begins
 * them all and hands back one Stop for the lot. Reactions do not call each other: they meet in the
 * store and in held, where countConnections raises connectEpoch and the two quota reactions read
 * it. That makes the order of the list part of the behaviour.
 */
import { setApiRouteVpnUp } from '@/utils/backend/fetch';
import { currentBrand } from '@/utils/backend/runtime-config';
import { BRAND_FEATURES } from '@/utils/brand';
import type { Timer } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import { deriveKeloQuotaTeardown, shouldTeardownPeriodQuota, type FreeTrafficReading } from '@/utils/plans/quota';
import { reconnectManager } from '@/utils/reconnect-manager';
import { recordExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { memberAccountOf } from './account';
import { KELO_QUOTA_EXHAUSTED_TOAST } from './connect-gate';
import type { DashboardContext } from './context';
import { currentQuotaView, decisiveFreeTraffic, isPeriodQuotaActive, paidVpnAccess } from './derived';
import { followVisibleLabel } from './label-transitions';
import { armLivenessWatchdog } from './liveness';
import { liveMounts } from './mounts';
import { followRows } from './rows';
import type { DashboardState } from './state';
import { at, every, type Stop } from './timers';

/** Begins to react, and returns what ends it. */
type Reaction = (context: DashboardContext) => Stop;
type Select<T> = (state: Readonly<DashboardState>) => T;

const SECOND_MS = 1_000;
const TRAFFIC_REFRESH_MS = 30_000;
const NETWORK_KINDS = ['wifi', 'ethernet', 'cellular', 'none', 'unknown'];

const isConnected: Select<boolean> = ({ isVpnConnected }) => isVpnConnected;

/** Keeps work going while there is a value, anew for each one. */
function during<T>({ store }: DashboardContext, select: Select<T | null>, begin: (value: T) => Stop): Stop {
  let end: Stop | null = null;
  const stop = store.watch(select, (value) => {
    // The work for the old value ends before the new begins, so two never run side by side.
    end?.();
    end = value === null ? null : begin(value);
  });
  // Unsubscribes first: ending the work may write to the store, and that must not start it again.
  return () => {
    stop();
    end?.();
  };
}

/**
 * Turns false into null, because during takes just null for "no value" and would begin work for
 * false.
 */
const whileConnected = (context: DashboardContext, begin: () => Stop) =>
  during(context, ({ isVpnConnected }) => isVpnConnected || null, begin);

const noteExitNode: Reaction = ({ store, actions }) =>
  store.watch(
    ({ memberConnectedNodeId }) => memberConnectedNodeId,
    (nodeId) => {
      // Losing the node leaves no snapshot, but the marks on unavailable lines are cleared either
      // way, with the reason that fits.
      if (nodeId !== null) recordExitSnapshot({ nodeId });
      actions.clearMemberLineUnavailable(nodeId === null ? 'disconnected' : 'node_changed');
    },
  );

const tellApiRouting: Reaction = ({ store }) => store.watch(isConnected, setApiRouteVpnUp);

const countSeconds: Reaction = (context) => {
  const { store, clock } = context;
  return whileConnected(context, () => {
    const since = clock.now();
    let timer: Timer;
    const show = () => {
      // A clock that was set back would give a negative time; the count then stays at 0.
      const elapsedMs = Math.max(0, clock.now() - since);
      store.set({ connectedSeconds: Math.floor(elapsedMs / SECOND_MS) });
      // Aims at the next full second: timers come late, and in time one would be left out.
      timer = clock.setTimer(show, SECOND_MS - (elapsedMs % SECOND_MS));
    };
    show();
    return () => {
      // A timer left running would write the old count over the 0 and go on counting.
      clock.clearTimer(timer);
      store.set({ connectedSeconds: 0 });
    };
  });
};

const forgetTunnel: Reaction = ({ store, actions }) =>
  store.watch(isConnected, (isUp) => {
    // Cleans up after a tunnel that went down; one that came up has nothing to forget.
    if (isUp) return;
    actions.clearMemberLineUnavailable('disconnected');
    actions.cancelPublicIpRefetch();
    actions.markEffectiveMode(null, 'disconnect');
  });

const watchLiveness: Reaction = (context) =>
  during(
    context,
    ({ isVpnConnected, isVpnBusy }) => (isVpnConnected && !isVpnBusy) || null,
    () => armLivenessWatchdog(context),
  );

const settlePublicIp: Reaction = ({ inputs, actions }) =>
  inputs.watch(({ publicIp: { ip, error, isLoading } }) => `${ip} ${error} ${isLoading}`, actions.settlePublicIpRefetch);

const tellNetworkKind: Reaction = ({ inputs, actions }) =>
  inputs.watch(
    ({ isOnline, networkType }) => {
      // Being offline outweighs the type: offline with "wifi" still gives "none". A type that is
      // not in the list becomes "other".
      if (!isOnline) return 'none';
      return NETWORK_KINDS.includes(networkType) ? networkType : 'other';
    },
    (kind) => actions.setMemberRtNetworkKind(kind),
  );

const countConnections: Reaction = ({ store, held, actions }) =>
  store.watch(isConnected, (isUp) => {
    // Raised before the refresh is asked for, so that the new connection already has its number by
    // then. A disconnect refreshes too, but keeps the number.
    if (isUp) held.connectEpoch += 1;
    actions.performFreeTrafficRefresh();
  });

/**
 * The interval belongs to the connection: it ends with it and starts from zero with the next.
 */
const refreshWhileConnected: Reaction = (context) =>
  whileConnected(context, () => every(TRAFFIC_REFRESH_MS, context.actions.performFreeTrafficRefresh, context.clock));

function closeForQuota({ actions }: DashboardContext): void {
  // Comes before the close, or a reconnect could open again what the quota has ended.
  reconnectManager.stop();
  // The close has told the member, and the next reading decides anew.
  actions.closeVpn('quota_expired').catch(() => undefined);
}

/**
 * Decides on free traffic together with paid access and the epoch of the reading. The selector is
 * worked out from the state, but connectEpoch comes from held, whose change alone wakes no
 * watcher.
 */
const endWithFreeTraffic: Reaction = (context) => {
  const { store, held, clock } = context;

  /** The reading that ends the connection; a newer one that does so too is tried again. */
  function endingReading(state: Readonly<DashboardState>): FreeTrafficReading | null {
    const verdict = deriveKeloQuotaTeardown({
      promoCodeBrand: BRAND_FEATURES.promoCode,
      isVpnConnected: state.isVpnConnected,
      freeTraffic: decisiveFreeTraffic(state),
      currentEpoch: held.connectEpoch,
      paidVpnAccess: paidVpnAccess(state),
    });
    return verdict.teardown ? verdict.reading : null;
  }

  return store.watch(endingReading, (reading) => {
    if (!reading) return;
    // Gives the reading's epoch its own name, so that the log shows it beside the epoch of the
    // connection.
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
    closeForQuota(context);
  });
};

const endWithPeriodQuota: Reaction = (context) => {
  const { store, held, inputs } = context;

  function endingUsage(state: Readonly<DashboardState>): DashboardState['usageData'] {
    const view = currentQuotaView(state);
    const { isVpnConnected, readingEpoch, usageData } = state;
    // Both must hold: without an active period quota, an exhausted view ends nothing.
    const periodExhausted = isPeriodQuotaActive(view) && view.exhausted;
    const currentEpoch = held.connectEpoch;
    const ends = shouldTeardownPeriodQuota({ isVpnConnected, periodExhausted, readingEpoch, currentEpoch });
    // The usage itself is the watched value, so a newer exhausted reading closes again if the
    // tunnel is still up.
    return ends ? usageData : null;
  }

  return store.watch(endingUsage, (usageData) => {
    if (!usageData) return;
    const { readingEpoch } = store.get();
    // Worked out again just for the log; the decision was made in the selector.
    const { availableBytes } = currentQuotaView(store.get());
    const data = { readingEpoch, currentEpoch: held.connectEpoch, availableBytes };
    logApp('warn', '[QUOTA] period.exhausted.teardown', data);
    inputs.get().showToast(KELO_QUOTA_EXHAUSTED_TOAST, 'info');
    closeForQuota(context);
  });
};

/** Looks again when free traffic ends. By the text of the time: a newer reading of the same end is no new end. */
const refreshAtExpiry: Reaction = (context) =>
  during(
    context,
    ({ isVpnConnected, freeTraffic }) => (isVpnConnected && freeTraffic?.nextExpiresAt) || null,
    (endsAt) => {
      const time = Date.parse(endsAt);
      // A time that cannot be parsed sets no timer. It still returns a Stop, since during calls
      // whatever it was given.
      if (Number.isNaN(time)) return () => undefined;
      return at(time, context.actions.performFreeTrafficRefresh, context.clock);
    },
  );

const showFailure: Reaction = ({ store, inputs }) =>
  store.watch(
    ({ reconnectState }) => reconnectState,
    (reconnectState) => {
      if (reconnectState !== 'failed') return;
      // Cancelled for every brand, while the overlay below is for one brand and gives way to any
      // that is already open.
      inputs.get().warmResume.cancel();
      if (currentBrand() === 'veltrane' && store.get().overlay === null) store.set({ overlay: 'connError' });
    },
  );

/** A tunnel that cannot be brought back must not keep the phone off the network. */
const takeDownDeadTunnel: Reaction = ({ store, held, actions }) =>
  store.watch(
    ({ reconnectState }) => reconnectState,
    (reconnectState) => {
      // Allows one teardown per failure. From failed to reconnecting and back to failed, the flag
      // stays set and nothing happens; connected or idle in between makes the next failure count
      // again.
      if (reconnectState === 'connected' || reconnectState === 'idle') held.failOpenDone = false;
      if (reconnectState !== 'failed' || held.failOpenDone || currentBrand() !== 'veltrane') return;
      // Set before the stop is called, so a change of state that the stop causes cannot bring a
      // second one.
      held.failOpenDone = true;
      logApp('warn', '[BugB-failopen] kelo 重連耗盡 → 拆除死隧道 fail-open');
      void actions.handleStop('fail_open');
    },
  );

const followAccount: Reaction = ({ held, inputs, actions }) =>
  inputs.watch(
    ({ token }) => token,
    (token, previous) => {
      const account = memberAccountOf(token);
      // Compares accounts, not tokens: a renewed token of the same account resets nothing. A
      // sign-out gives null and counts as a change.
      if (account === memberAccountOf(previous)) return;
      actions.resetPnfStreak(account === null ? 'logout' : 'account_changed');
      held.entitlementGainState = null;
      actions.resetMemberReticketForSessionEnd();
    },
  );

/**
 * What follows from a change, whoever made it. The order counts: a new connection has its
 * number before anybody asks whether a reading is recent enough to end it, and the member sees
 * a failure before its tunnel is taken down.
 */
const REACTIONS: readonly Reaction[] = [
  noteExitNode,
  tellApiRouting,
  countSeconds,
  forgetTunnel,
  watchLiveness,
  countConnections,
  refreshWhileConnected,
  endWithFreeTraffic,
  endWithPeriodQuota,
  refreshAtExpiry,
  showFailure,
  takeDownDeadTunnel,
  followVisibleLabel,
  followAccount,
  settlePublicIp,
  tellNetworkKind,
  followRows,
];

export function startReactions(context: DashboardContext): Stop {
  // Subscribes in the order of the list, and the returned function ends them in that same order.
  const stops = REACTIONS.map((react) => react(context));
  return () => stops.forEach((stop) => stop());
}
