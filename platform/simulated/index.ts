import type { BoxModule, DeviceManagerModule, TimerWindowModule } from '../native-types';
import { boxOperations, ORDINARY, runtimeConfig, type AliveBeat, type ConsentAnswer } from './box';
import { createEvents } from './events';
import type { EngineHost } from './host';
import { keep } from './kept';
import { lines, type EngineLine, type LineForm } from './log-lines';
import { createOpenOverlaps } from './open-overlaps';
import { stageModule, type Play, type PlayList } from './plays';
import { createTunnelTcp } from './tcp';
import { createTimerWindows } from './timer-window';
import { createTunnel, START_FAILED, type Conditions } from './tunnel';

export type { Play } from './plays';

type BoxOperation = Exclude<keyof BoxModule, 'rc'>;

const DEVICE_ID_KEY = 'veltrane.device-id';

function createDeviceManager({ device, randomUuid }: EngineHost): DeviceManagerModule {
  return {
    getDeviceId: async () => {
      const known = device.getItem(DEVICE_ID_KEY);
      const id = known ?? `android-${randomUuid()}`;
      if (known === null) device.setItem(DEVICE_ID_KEY, id);
      return id;
    },
    getPlatform: () => 'android',
  };
}

/**
 * Plays the app's native part where there is none: the whole surface of the tunnel engine
 * and its neighbours, faults included. Nothing is tunnelled. What a test sets through
 * `control` is kept beside the engine's state, so it holds after a reload too.
 */
export function createSimulatedEngine(host: EngineHost) {
  const events = createEvents();
  const around = keep(host.session, 'veltrane.engine.surroundings', ORDINARY);
  const plays = keep<PlayList>(host.session, 'veltrane.engine.plays', { always: {}, next: {} });
  const tunnel = createTunnel(host, events);
  const tcp = createTunnelTcp(host, tunnel);
  const timerWindows = createTimerWindows(host);
  const overlaps = createOpenOverlaps(host.clock);
  const operations = boxOperations(host, events, tunnel, around);
  const stage = stageModule<BoxModule>(operations, plays, host.clock, (name, answer) => {
    if (name === 'boxOpen') overlaps.watch(answer);
  });

  const box: BoxModule = Object.defineProperty(stage.module, 'rc', {
    get: () => runtimeConfig(around.now.runtimeConfig),
  });
  const timerWindow: TimerWindowModule = timerWindows.operations;

  const control = {
    /** Sentences of the engine, for `log`. */
    lines,
    state: () => tunnel.state.now,
    /** Where the app's requests go at this moment; null without a tunnel. */
    way: tunnel.way,
    /** For how long, all tunnels taken together, one ran on a ticket that had expired. */
    expiredTicketMs: tunnel.expiredTicketMs,
    /** How many opens began while the app still waited for another. */
    overlappedOpens: overlaps.count,

    /** Makes an operation behave so from now on. */
    play: (operation: BoxOperation, play: Play) => stage.play(operation, play),
    /** Makes the next calls of an operation behave so, one after the other. */
    playNext: (operation: BoxOperation, ...next: readonly Play[]) => stage.playNext(operation, ...next),
    /** Brings every operation's own way back. */
    reset: () => stage.reset(),

    /** How the system's VPN dialog will be answered; a consent given before is withdrawn. */
    consent(...answers: readonly ConsentAnswer[]): void {
      tunnel.state.change({ hasConsent: false });
      around.change({ consent: answers });
    },
    configure: (changes: Record<string, unknown>) =>
      around.change({ runtimeConfig: { ...around.now.runtimeConfig, ...changes } }),
    /** How long a connection to a host takes, or the code with which it fails. */
    ping: (server: string, result: number | string) =>
      around.change({ pings: { ...around.now.pings, [server]: result } }),

    /** How connections through the running tunnel end, or through the next, and then through each later one. */
    connections: tcp.play,

    /** Says a line of the engine's log, late when asked to: it bears the time of this call. */
    log: (line: EngineLine, form?: LineForm) => tunnel.log(line, form),
    /** Sets the URL-test results of legs by tag, a time or a reason, and tests all legs at once. */
    testLegs(results: Conditions['legs'] = {}): void {
      tunnel.conditions.change({ legs: { ...tunnel.conditions.now.legs, ...results } });
      tunnel.testLegs();
    },
    /** From now on the nodes at these addresses, and no others, answer neither a ping nor a tunnel. */
    killNodes(...deadNodes: readonly string[]): void {
      tunnel.conditions.change({ deadNodes });
      tunnel.testLegs();
    },
    /** So many tunnels, from the running or the next one, are up and carry nothing; 0 ends that. */
    killTunnels(count = 1): void {
      const { opens, running } = tunnel.state.now;
      tunnel.conditions.change({ deadUntilOpen: opens + count - (running ? 1 : 0) });
      tunnel.testLegs();
    },
    /** What the native service says of itself from now on. While that is healthy, the app trusts even a tunnel that has died. */
    aliveBeat: (aliveBeat: AliveBeat) => around.change({ aliveBeat }),
    /** How long an open takes, and how much traffic runs. */
    conditions: (change: Partial<Omit<Conditions, 'legs' | 'deadNodes' | 'deadUntilOpen'>>) =>
      tunnel.conditions.change(change),
    /** Says any event of the native part. */
    emit: events.emit,
    /** A marker of the native part, as a lifecycle event or as a line of the log. */
    marker(tag: string, context: Record<string, string | number> = {}, asLine = false): void {
      const pairs = Object.entries(context).map(([key, value]) => `${key}=${value}`);
      const message = ['[FireMarker.native]', `tag=${tag}`, ...pairs].join(' ');
      if (asLine) events.emit('console.log', { level: 'info', message });
      else events.emit('VPNLifecycle', { event: 'fire_marker', tag, ctx: context });
    },

    /** The system ends the tunnel, as it does when another VPN takes over. An open that is under way fails. */
    stopTunnel: (reason?: string) => tunnel.stop(reason, stage.cutOff('boxOpen', START_FAILED)),
    /** The tunnel's service dies, and nobody tells the app. */
    loseTunnel: () => void tunnel.drop(),
    restartEngine: () => tunnel.restart(),
    age: (seconds: number) => tunnel.age(seconds),
    /** The reasons of the windows that the app has not closed, also of those whose hold has run out. */
    timerWindows: () => timerWindows.reasons(),
    /** When the app has asked to be woken; null when no wake is pending. */
    renewWakeAt: () => timerWindows.wakeAt(),
    headlessTick: (reason: string, fireAtMs?: number) => timerWindows.tick(reason, fireAtMs),
  };

  return { box, events, timerWindow, deviceManager: createDeviceManager(host), tunnelTcp: tcp.opener, control };
}

export type EngineControl = ReturnType<typeof createSimulatedEngine>['control'];
