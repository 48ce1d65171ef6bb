import { boxEvents } from '@/platform/native-modules';
import { asRecord } from '@/utils/common/check';
import { every, stopAll, type Stop } from '@/utils/common/timers';
import { fireMarker } from '@/utils/fire-marker';
import { cancelVpnProbes } from '@/utils/probes/scope';
import { during } from '@/utils/screen';
import { readTunnelAlive, type TunnelAlive } from '@/utils/tunnel/alive';
import { withTimerWindow } from '@/utils/tunnel/timer-window';
import type { DashboardContext } from '../context';
import { isEngineInHand } from '../rebuild/busy';
import { isVpnBusy } from '../state';
import type { SyncConnectionState } from './sync';

const KELO_LIVENESS_WATCHDOG_CONFIG = { pollIntervalMs: 30_000 };
/** Enough for a sync to ask the engine four times while the phone sleeps. */
const SYNC_WINDOW_MS = 15_000;
/** While the system ends a tunnel, the native part may be slow to answer, and the next look is half a minute away. */
const STOP_ANSWER_TIMEOUT_MS = 10_000;
/** These are worth a marker, though nothing is done about them. */
const OBSERVED_REASONS = ['running_but_not_connected_observed', 'switching'];

export interface LivenessInput {
  isVpnConnected: boolean;
  isVpnBusy: boolean;
  isSwitching: boolean;
  appState: string;
  /** The engine itself has said that its service stopped. */
  isStopTold: boolean;
  /** Null when the engine does not tell. */
  alive: TunnelAlive | null;
}

/** Whether the screen shows a tunnel whose service is gone, with nobody else about to find out. */
export function shouldResyncOnLivenessLoss(input: LivenessInput): { resync: boolean; reason: string } {
  const leave = (reason: string) => ({ resync: false, reason });
  if (!input.isVpnConnected) return leave('ui_not_connected');
  if (input.isVpnBusy) return leave('busy');
  if (input.isSwitching) return leave('switching');
  // A stop that is told cannot wait for the foreground: the next renewal would open the tunnel again.
  if (input.appState !== 'active' && !input.isStopTold) return leave('not_foreground');
  if (!input.alive) return leave('alive_unavailable');
  if (!input.alive.isRunning) return { resync: true, reason: 'native_not_running' };
  return leave(input.alive.isConnected ? 'alive' : 'running_but_not_connected_observed');
}

const mark = (event: string, facts: object) => fireMarker('vpn205-foreground-liveness-watchdog', { event, ...facts });

/** Runs while a tunnel is shown. A stop that nobody has looked into yet is looked into first. */
function armLivenessWatchdog(context: DashboardContext, sync: SyncConnectionState, stops: EngineStops): Stop {
  const { store, held, clock, inputs, events, rebuild } = context;
  const armedAt = clock.now();
  let isArmed = true;
  let checks = 0;
  let nativeEvents = 0;

  async function evaluate(source: 'poll' | 'vpn_stopped', nativeReason: string | null): Promise<void> {
    const isStopTold = source === 'vpn_stopped';
    const asked = rebuild.changes();
    const alive = await readTunnelAlive(clock, isStopTold ? STOP_ANSWER_TIMEOUT_MS : undefined);
    if (!isArmed) return;
    // The answer may be about a tunnel that has been replaced since.
    if (rebuild.changes() !== asked) return evaluate(source, nativeReason);
    checks += 1;
    const state = store.get();
    const isSwitching = isEngineInHand(context);
    const { resync, reason } = shouldResyncOnLivenessLoss({
      isVpnConnected: state.isVpnConnected,
      isVpnBusy: isVpnBusy(state),
      isSwitching,
      appState: held.appStateNow,
      isStopTold,
      alive,
    });
    if (alive?.isRunning === false) {
      // Probes would go past the tunnel.
      cancelVpnProbes();
      rebuild.noteAway();
    } else if (state.isTunnelAway && alive?.isConnected !== false) {
      // It is back, maybe long after the looks for it have ended.
      void sync({ onNativeConnected: inputs.get().warmResume.confirm });
    }
    if (!resync && !OBSERVED_REASONS.includes(reason)) return;
    mark(resync ? 'loss_detected' : 'observed', {
      source,
      nativeReason,
      reason,
      isRunning: alive?.isRunning ?? null,
      isConnected: alive?.isConnected ?? null,
      switching: isSwitching,
      checks,
      armedForMs: clock.now() - armedAt,
    });
    if (resync) await withTimerWindow('liveness_loss', SYNC_WINDOW_MS, () => sync({ retryOnDisconnected: true }));
  }

  stops.onStop = (reason) => {
    nativeEvents += 1;
    void evaluate('vpn_stopped', reason);
  };
  const stopPolling = every(KELO_LIVENESS_WATCHDOG_CONFIG.pollIntervalMs, () => void evaluate('poll', null), clock);
  const catchUp = () => stops.takeMissed() && void evaluate('vpn_stopped', null);
  const stopCatchingUp = events.on('rebuildEnded', catchUp);
  mark('armed', { nativeSubscribed: stops.isSubscribed });
  catchUp();

  return () => {
    isArmed = false;
    stops.onStop = null;
    stopPolling();
    stopCatchingUp();
    mark('disarmed', { checks, nativeEvents, armedForMs: clock.now() - armedAt });
  };
}

/** The engine's word that its service has stopped. */
function hearStops(context: DashboardContext) {
  /** Told while a run had the tunnel in hand. It may have been the run's own tunnel, which is shown as up next. */
  let hasMissed = false;
  const subscription = boxEvents()?.addListener('VPNLifecycle', (payload) => {
    const { event, reason } = asRecord(payload) ?? {};
    if (event !== 'vpn_stopped') return;
    hasMissed = isEngineInHand(context);
    if (reason === 'revoked') context.rebuild.noteRevoked();
    stops.onStop?.(typeof reason === 'string' ? reason : null);
  });
  const stops = {
    isSubscribed: subscription !== undefined,
    onStop: null as ((reason: string | null) => void) | null,
    takeMissed(): boolean {
      const hadMissed = hasMissed;
      hasMissed = false;
      return hadMissed;
    },
    end: (): void => subscription?.remove(),
  };
  return stops;
}

type EngineStops = ReturnType<typeof hearStops>;

/** Notices a tunnel that ends by itself. */
export function watchLiveness(context: DashboardContext, sync: SyncConnectionState): Stop {
  const stops = hearStops(context);
  return stopAll(
    stops.end,
    context.events.on('rebuildBegan', () => void stops.takeMissed()),
    during(
      context.store,
      (state) => (state.isVpnConnected && !isVpnBusy(state)) || null,
      () => armLivenessWatchdog(context, sync, stops),
    ),
  );
}
