import type { TunnelWay } from '../http-played';
import { createAdmission } from './admission';
import type { BoxEvents } from './events';
import type { EngineHost } from './host';
import { wait } from './host';
import { keep } from './kept';
import { plausibleLatency } from './latency';
import { isIpAddress, readProfile, type Leg, type LoadedProfile } from './loaded-profile';
import { lines, LOG_LEVELS, toConsoleEvent, writeLine, type EngineLine, type LineForm } from './log-lines';
import { nativeError } from './native-error';

const CLOSE_MS = 120;
const TICK_MS = 1000;
const URLTEST_EVERY_TICKS = 180;
const DIALS_EVERY_TICKS = 5;
export const START_FAILED = 'vpn_service_start_failed';
const NO_ANSWER = 'context deadline exceeded';
/** Every profile asks for warnings only; that holds for the engine's own file, never for its events. */
const OWN_LOG_LEVEL = LOG_LEVELS.indexOf('WARN');

/** What the engine says when the node turns a connection, or a URL test, away. */
const REFUSED = {
  expired: { connection: lines.ticketExpired, test: lines.probeExpired },
  denied: { connection: lines.denied, test: lines.probeDenied },
};

type Loaded = LoadedProfile & { nodeName: string };

interface TunnelState {
  status: 'disconnected' | 'connecting' | 'connected' | 'disconnecting';
  /** Whether this process of the app has started the engine library. */
  isInitialized: boolean;
  hasConsent: boolean;
  loaded: Loaded | null;
  running: Loaded | null;
  /** The leg that the main group's URL test chose last. */
  selected: string | null;
  /** How many tunnels have come up. */
  opens: number;
  /** When the engine's own clock began. */
  startedAt: number;
  uplinkTotal: number;
  downlinkTotal: number;
  splitEpoch: number;
  lastConnection: number;
  sessionId: string;
  lastSessionId: string;
  lastCloseAt: number;
}

const AT_REST: TunnelState = {
  status: 'disconnected',
  isInitialized: false,
  hasConsent: false,
  loaded: null,
  running: null,
  selected: null,
  opens: 0,
  startedAt: 0,
  uplinkTotal: 0,
  downlinkTotal: 0,
  splitEpoch: 0,
  lastConnection: 2785021735,
  sessionId: '',
  lastSessionId: '',
  lastCloseAt: 0,
};

/** What a test may say about the way to the node. */
export interface Conditions {
  /** By tag: the time of a URL test, or why it fails. */
  legs: Record<string, number | string>;
  /** Addresses of nodes that answer nobody. */
  deadNodes: readonly string[];
  /** Tunnels carry nothing, up to and including the one of this number. */
  deadUntilOpen: number;
  openMs: number;
  uplinkPerSecond: number;
  downlinkPerSecond: number;
}

const FAIR: Conditions = {
  legs: {},
  deadNodes: [],
  deadUntilOpen: 0,
  openMs: 350,
  uplinkPerSecond: 18_000,
  downlinkPerSecond: 240_000,
};

/** The engine's own life: loading, opening, closing, and what it says while it runs. */
export function createTunnel(host: EngineHost, events: BoxEvents) {
  const { clock, random } = host;
  const state = keep(host.session, 'veltrane.engine.state', AT_REST);
  const conditions = keep(host.session, 'veltrane.engine.conditions', FAIR);
  const admission = createAdmission(host);
  let attempt = 0;
  let stops = 0;
  let ticks = 0;
  let isStreaming = false;

  const uptime = () => Math.max(0, Math.floor((clock.now() - state.now.startedAt) / 1000));

  function log(line: EngineLine, form: LineForm = {}): void {
    if (LOG_LEVELS.indexOf(line.level) <= OWN_LOG_LEVEL) host.writeOwnLog(writeLine(line, uptime()));
    const event = toConsoleEvent(line, uptime(), form);
    if (form.delayMs) clock.setTimer(() => events.emit('console.log', event), form.delayMs);
    else events.emit('console.log', event);
  }

  function nextConnection(): number {
    state.change({ lastConnection: state.now.lastConnection + 1 });
    return state.now.lastConnection;
  }

  /** A leg that is dialled by name ends at the profile's node. */
  const nodeOf = ({ host: server }: Leg) => (isIpAddress(server) ? server : (state.now.running?.nodeAddress ?? server));

  /** What a test has said of a leg: the time of its URL test, or why that fails. */
  function playedResult(leg: Leg): number | string | undefined {
    const { legs, deadNodes, deadUntilOpen } = conditions.now;
    return state.now.opens <= deadUntilOpen || deadNodes.includes(nodeOf(leg)) ? NO_ANSWER : legs[leg.tag];
  }

  const isAlive = (leg: Leg) => typeof playedResult(leg) !== 'string';

  function way(): TunnelWay | null {
    const { running, selected, status } = state.now;
    const main = running?.legs.filter(({ group }) => group === running.legs[0]?.group) ?? [];
    const leg = main.find(({ tag }) => tag === selected) ?? main.find(isAlive) ?? main[0];
    if (!running || !leg) return null;
    const carries = status === 'connected' && isAlive(leg) && admission.refusal() === null;
    return { leg: leg.tag, nodeAddress: nodeOf(leg), carries };
  }

  /** Tests every leg of every group, and selects the fastest of each. */
  function testLegs(): void {
    const legs = state.now.running?.legs ?? [];
    const refusal = admission.refusal();
    const best = new Map<string, { tag: string; ms: number }>();
    for (const leg of legs) {
      const { group, tag, host: server } = leg;
      if (group === null) continue;
      const result = playedResult(leg) ?? Math.round(plausibleLatency(server + tag) * (0.95 + 0.1 * random()));
      if (typeof result === 'string') log(lines.unavailable(tag, result, group));
      else if (refusal) log(REFUSED[refusal].test(tag, group));
      else {
        log(lines.available(tag, result, group));
        if (result < (best.get(group)?.ms ?? Infinity)) best.set(group, { tag, ms: result });
      }
    }
    best.forEach(({ tag }, group) => {
      if (group === legs[0]?.group) state.change({ selected: tag });
      log(lines.selected(tag, group));
    });
  }

  function dialOnce(): void {
    const legs = state.now.running?.legs ?? [];
    const leg = legs[Math.floor(random() * legs.length)];
    if (!leg) return;
    const connection = nextConnection();
    const target = '203.0.113.9:443';
    const refusal = admission.refusal();
    log({ level: 'INFO', connection, text: `inbound/tun[tun-in]: inbound connection to ${target}` });
    log({ level: 'DEBUG', connection, text: 'router: sniffed protocol: tls' });
    log(lines.dial(connection, leg.type, leg.tag, target));
    if (refusal) log(REFUSED[refusal].connection(connection));
    else log({ level: 'TRACE', connection, text: 'connection: connection upload finished' });
  }

  function countTraffic(): void {
    const { uplinkPerSecond, downlinkPerSecond } = conditions.now;
    const swing = way()?.carries ? 0.4 + 1.2 * random() : 0;
    const uplink = Math.round(uplinkPerSecond * swing);
    const downlink = Math.round(downlinkPerSecond * swing);
    const uplinkTotal = state.now.uplinkTotal + uplink;
    const downlinkTotal = state.now.downlinkTotal + downlink;
    state.change({ uplinkTotal, downlinkTotal });
    if (!isStreaming) return;
    const proxyBytesTotal = Math.round((uplinkTotal + downlinkTotal) * 0.9);
    const directBytesTotal = uplinkTotal + downlinkTotal - proxyBytesTotal;
    const split = { proxyBytesTotal, directBytesTotal, splitEpoch: state.now.splitEpoch };
    events.emit('status', { uplink, downlink, uplinkTotal, downlinkTotal, ...split });
  }

  function keepTicking(own: number): void {
    clock.setTimer(() => {
      if (own !== attempt || state.now.status !== 'connected') return;
      ticks += 1;
      countTraffic();
      // The answer is there when the next connection is dialled.
      if ((ticks + 1) % DIALS_EVERY_TICKS === 0) void admission.check();
      if (ticks % DIALS_EVERY_TICKS === 0) dialOnce();
      if (ticks % URLTEST_EVERY_TICKS === 0) testLegs();
      keepTicking(own);
    }, TICK_MS);
  }

  function start(own: number): void {
    const { sessionId: lastSessionId, loaded: running, opens, splitEpoch } = state.now;
    const counters = { uplinkTotal: 0, downlinkTotal: 0, splitEpoch: splitEpoch + 1 };
    const session = { sessionId: host.randomUuid(), lastSessionId, startedAt: clock.now() };
    state.change({ status: 'connected', running, selected: null, opens: opens + 1, ...counters, ...session });
    admission.present(running?.ticket ?? null);
    void admission.check();
    log({ level: 'INFO', text: 'network: updated default interface wlan0' });
    log({ level: 'INFO', text: `engine started (${conditions.now.openMs / 1000}s)` });
    ticks = 0;
    keepTicking(own);
    // The first results come in after the tunnel is up.
    clock.setTimer(() => own === attempt && testLegs(), 150);
  }

  /** Ends the tunnel without a word. Says whether there was one, or one on its way. */
  function drop(): boolean {
    if (state.now.status === 'disconnected') return false;
    attempt += 1;
    stops += 1;
    state.change({ status: 'disconnected', running: null, lastCloseAt: clock.now() });
    admission.present(null);
    return true;
  }

  function stop(reason?: string, wasAskedToOpen = false): void {
    if (!drop() && !wasAskedToOpen) return;
    events.emit('VPNLifecycle', { event: 'vpn_stopped', ...(reason !== undefined && { reason }) });
  }

  state.change({ isInitialized: false });
  // The page was loaded again while the tunnel was up, or on its way: the service went on without it.
  if (state.now.status === 'connecting') start(attempt);
  else if (state.now.status === 'connected') keepTicking(attempt);
  else if (state.now.status === 'disconnecting') stop();

  return {
    state,
    conditions,
    log,
    testLegs,
    way,
    expiredTicketMs: admission.expiredTicketMs,
    drop,
    stop,

    /** From now on the counters are told once a second. */
    stream(): void {
      isStreaming = true;
    },

    load(profileText: string, nodeName: string): void {
      state.change({ loaded: { nodeName, ...readProfile(profileText) } });
    },

    async open(): Promise<void> {
      if (!state.now.hasConsent) throw nativeError('vpn_consent_required');
      if (!state.now.loaded) throw nativeError('config_empty');
      const own = ++attempt;
      state.change({ status: 'connecting' });
      await wait(clock, conditions.now.openMs);
      if (own !== attempt) throw nativeError(START_FAILED);
      start(own);
    },

    async close(): Promise<object> {
      const onDemandDisabled = true;
      const finalStatus = 'disconnected';
      if (state.now.status === 'disconnected') {
        const stage = state.now.loaded ? 'already_down' : 'no_profile';
        return { stage, elapsedMs: 0, message: '', onDemandDisabled, finalStatus };
      }
      const began = clock.now();
      attempt += 1;
      state.change({ status: 'disconnecting' });
      const before = stops;
      await wait(clock, CLOSE_MS);
      // The system may have been faster, and the tunnel that is up now a later one.
      if (stops === before) stop('closed');
      return { stage: 'clean', elapsedMs: clock.now() - began, message: '', onDemandDisabled, finalStatus };
    },

    /** The engine starts anew inside a running tunnel: its clock and its counters begin at 0. */
    restart(): void {
      state.change({ startedAt: clock.now(), uplinkTotal: 0, downlinkTotal: 0, splitEpoch: state.now.splitEpoch + 1 });
    },

    /** Moves the engine's own clock on, as if so much time had passed. */
    age(seconds: number): void {
      state.change({ startedAt: state.now.startedAt - seconds * 1000 });
    },
  };
}

export type Tunnel = ReturnType<typeof createTunnel>;
