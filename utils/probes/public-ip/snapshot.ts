import { readEngineState } from '@/utils/probes/engine-state';
import { getVpnProbeScope, isVpnProbeScopeActive, type VpnProbeScope } from '@/utils/probes/scope';
import { recordExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { askDirectly, askThroughTunnel } from './ask';

const TIMEOUT_MS = 10_000;
const MAX_AGE_MS = 1_500;

interface SnapshotOptions {
  /** How old the last answer may be to do for this caller too. */
  maxAgeMs?: number;
  /** Passes over the last answer, but still shares a question that is under way. */
  forceRefresh?: boolean;
}

const inFlight = new Map<string, Promise<string | null>>();
/** That nobody told is an answer too: callers in a row must not each wait for the same silence. */
let settled: { key: string; value: string | null; settledAt: number } | null = null;

async function askForExit(timeoutMs: number, scope: VpnProbeScope): Promise<string | null> {
  const exitIp = await askThroughTunnel(timeoutMs, scope);
  const state = exitIp === null ? 'unknown' : await readEngineState();
  // The system has ended the tunnel, and the services saw the phone's own address.
  if (exitIp === null || state === 'gone') return null;
  if (state === 'up' && isVpnProbeScopeActive(scope)) recordExitSnapshot({ exitIp });
  return exitIp;
}

async function ask(key: string, scope: VpnProbeScope | null, timeoutMs: number): Promise<string | null> {
  const value = await (scope ? askForExit(timeoutMs, scope) : askDirectly(timeoutMs));
  if (scope && !isVpnProbeScopeActive(scope)) return value;
  settled = { key, value, settledAt: Date.now() };
  return value;
}

/**
 * The address that the internet sees this phone under, or null when nobody tells. Never rejects.
 * Callers who ask about one tunnel at the same time share the first one's question and its time-out.
 */
export function fetchPublicIPSnapshot(
  connected: boolean,
  timeoutMs = TIMEOUT_MS,
  { maxAgeMs = MAX_AGE_MS, forceRefresh = false }: SnapshotOptions = {},
): Promise<string | null> {
  const scope = connected ? getVpnProbeScope() : null;
  const key = scope ? `connected:${scope.generation}` : 'disconnected';
  if (!forceRefresh && settled?.key === key) {
    // Below zero when the clock was set back.
    const ageMs = Date.now() - settled.settledAt;
    if (ageMs >= 0 && ageMs <= Math.max(0, maxAgeMs)) return Promise.resolve(settled.value);
  }
  const flight = inFlight.get(key) ?? ask(key, scope, timeoutMs).finally(() => inFlight.delete(key));
  inFlight.set(key, flight);
  return flight;
}
