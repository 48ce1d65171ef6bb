/*
 * Plays the native engine's operations for a simulated phone. `boxOperations` closes over the
 * tunnel, which holds status, consent and session, and over the surroundings that a test may set;
 * both are read at the time of a call, so a change shows in the next answer. Opening, closing and
 * loading a profile are passed on to the tunnel, while consent, pings and the heartbeat are worked
 * out here. The heartbeat's timer is the one piece of state that this closure keeps itself.
 */
import {
  DEVELOPMENT_DISCOVERY_KEYS,
  DEVELOPMENT_MANIFEST_HOSTS,
  DEVELOPMENT_ORIGINS,
  DEVELOPMENT_ROUTES,
} from '@/settings/development';
import type { BoxModule } from '../native-types';
import type { BoxEvents } from './events';
import { wait, type EngineHost, type Timer } from './host';
import type { Kept } from './kept';
import { plausibleLatency } from './latency';
import { nativeError } from './native-error';
import { SIMULATED_ENGINE_NOTICE } from './notice';
import { buildProfile } from './profile';
import { isSignatureValid } from './signature';
import type { Tunnel } from './tunnel';

const ALIVE_EVERY_MS = 10_000;
const SDK = 34;

export type ConsentAnswer = 'granted' | 'denied' | 'activity_unavailable';

/** "no-mtu" tells of a service that runs without its interface. */
export type AliveBeat = 'healthy' | 'no-mtu' | 'silent';

/** What a test may say about the phone around the engine. */
interface Surroundings {
  /** Answers of the system's VPN dialog, one a question; the last one stays. */
  consent: readonly ConsentAnswer[];
  /** By host: the time of a connection, or the code with which it fails. */
  pings: Record<string, number | string>;
  /**
   * Anything but 'healthy' makes the reported MTU 0; 'silent' also holds back the heartbeat
   * events.
   */
  aliveBeat: AliveBeat;
  /** Members of the runtime configuration that differ from those of a browser build. */
  runtimeConfig: Record<string, unknown>;
}

export const ORDINARY: Surroundings = { consent: ['granted'], pings: {}, aliveBeat: 'healthy', runtimeConfig: {} };

export function runtimeConfig(changes: Record<string, unknown>): Record<string, unknown> {
  // The first development origin becomes `u` and the rest `f`. The changes are spread last, so
  // they win over any member built here.
  const [u, ...f] = DEVELOPMENT_ORIGINS;
  const discovery = { d: DEVELOPMENT_DISCOVERY_KEYS, dh: DEVELOPMENT_MANIFEST_HOSTS };
  return { u, f, b: 'veltrane', r: DEVELOPMENT_ROUTES, ...discovery, ...changes };
}

export function boxOperations(host: EngineHost, events: BoxEvents, tunnel: Tunnel, around: Kept<Surroundings>) {
  const { clock } = host;
  let heartbeat: Timer | null = null;

  const isUp = () => tunnel.state.now.status === 'connected';
  // A tunnel between its states counts as running but not as connected, since only 'disconnected'
  // means that it does not run.
  const aliveState = () => ({
    isRunning: tunnel.state.now.status !== 'disconnected',
    isConnected: isUp(),
    tunMtu: isUp() && around.now.aliveBeat === 'healthy' ? 1400 : 0,
  });
  const snapshot = () => {
    const allNetworkCount = isUp() ? 2 : 1;
    return { platform: 'android', queriedAt: clock.now(), sdkInt: SDK, allNetworkCount };
  };

  // Each beat sets the timer for the next one. A silent beat skips only the event, so beats are
  // heard again once the surroundings change back.
  function beat(): void {
    heartbeat = clock.setTimer(() => {
      if (around.now.aliveBeat !== 'silent') events.emit('VPNLifecycle', { event: 'vpn_service_alive', ...aliveState() });
      beat();
    }, ALIVE_EVERY_MS);
  }

  function stopBeating(): void {
    if (heartbeat !== null) clock.clearTimer(heartbeat);
    heartbeat = null;
  }

  function askForConsent() {
    // Consent given earlier takes no answer from the list.
    if (tunnel.state.now.hasConsent) return { granted: true, launched: false, reason: 'already_granted' };
    // With ['denied', 'granted'] the first question is denied and leaves ['granted'] for the next.
    // The last answer is never removed, and an empty list grants.
    const [answer = 'granted', ...later] = around.now.consent;
    if (later.length > 0) around.change({ consent: later });
    tunnel.state.change({ hasConsent: answer === 'granted' });
    if (answer === 'activity_unavailable') return { granted: false, launched: false, reason: answer };
    const granted = answer === 'granted';
    return { granted, launched: true, reason: granted ? 'granted' : 'vpn_permission_denied' };
  }

  async function ping(server: string, port: number, timeoutMs: number): Promise<number> {
    // Written as a negated range, so that a port of NaN is refused as well.
    if (server === '' || !(port > 0 && port < 65536)) throw nativeError({ code: 'TCP_PING_ARGS' });
    // A dead node wins over a time set for the same host. Its infinite time makes it run into the
    // timeout below.
    const played = tunnel.conditions.now.deadNodes.includes(server) ? Infinity : around.now.pings[server];
    // Varies the latency around its plausible value: for 100 ms, a `random()` of 0 gives 95 and
    // one of 0.5 gives 100.
    const result = played ?? Math.round(plausibleLatency(server) * (0.95 + 0.1 * host.random()));
    // A failure code is thrown at once, without any waiting.
    if (typeof result === 'string') throw nativeError({ code: result, message: `no connection to ${server}` });
    // Waits no longer than the caller allows: a time of 80 with a timeout of 50 waits 50 and then
    // fails, while a time equal to the timeout still succeeds.
    await wait(clock, Math.min(result, timeoutMs));
    if (result > timeoutMs) throw nativeError({ code: 'TCP_PING_TIMEOUT', message: `${server} is silent` });
    return result;
  }

  // Turns whatever goes wrong with the request into a native error with a reason; its async caller
  // makes that a rejection.
  function build(requestText: string): string {
    try {
      return buildProfile(requestText);
    } catch (error) {
      const message = `no profile request: ${String(error)}`;
      throw nativeError({ errorReason: 'sing_box_parse_config_error', message });
    }
  }

  // Checked against `BoxModule` with `satisfies`, which keeps the narrower type: callers see each
  // operation here as present, not as optional.
  const operations = {
    // With this text the engine gives itself away in any bundle that it gets into.
    hello: async () => SIMULATED_ENGINE_NOTICE,
    initLibrary: async () => undefined,
    libInitialize: async () => tunnel.state.change({ isInitialized: true }),
    requireVpnPermissionWithOutcome: async () => askForConsent(),
    statusEventInit: async () => tunnel.stream(),
    setProfile: async (profileText, nodeName) => tunnel.load(profileText, nodeName),
    boxOpen: () => tunnel.open(),
    boxClose: () => tunnel.close(),
    boxForceKill: async () => tunnel.stop('killed'),
    resetNetworkStack: async () => undefined,
    requestTunnelRepair: async () => isUp(),
    getStatus: async () => tunnel.state.now.status,
    getSrsCacheDir: async () => '/simulated/rule-sets',
    buildEngineProfile: async (requestText) => build(requestText),

    getProcessRestartState: async () => {
      const { sessionId: currentSessionId, lastSessionId, lastCloseAt: lastCloseAtMs } = tunnel.state.now;
      return { exitReemitPending: false, currentSessionId, lastSessionId, lastCloseAtMs };
    },
    getNativeVpnAliveState: async () => aliveState(),
    startAliveHeartbeat: async () => {
      // Without this, a second start would leave two chains of beats running, and only the newer
      // one could still be stopped.
      stopBeating();
      beat();
    },
    stopAliveHeartbeat: async () => stopBeating(),
    captivePortalEndpointsDownHint: async () => undefined,
    captivePortalPauseAck: async () => true,
    captivePortalConsumePendingAction: async () => null,
    detectAndroid16NetworkAnomaly: async () => ({
      ...snapshot(),
      possibleLeak: false,
      networksHaveVpn: isUp(),
      networksHaveNonVpn: true,
      activeNetworkPresent: true,
      activeNetworkHasVpn: isUp(),
    }),
    bindProcessToVpnNetwork: async () => ({ ...snapshot(), applied: isUp() }),
    unbindProcessFromNetwork: async () => ({ ...snapshot(), applied: true }),
    getCarrierInfo: async () => ({ platform: 'android', queriedAt: clock.now(), simState: 'absent', carrierCount: 0 }),
    verifyDnsTxtSignature: async (message, signature, publicKey) => isSignatureValid(message, signature, publicKey),
    tcpPing: ping,
  } satisfies BoxModule;
  return operations;
}
