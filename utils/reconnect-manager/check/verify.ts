import { within } from '@/utils/common/deadline';
import { logApp } from '@/utils/logger';
import { fetchPublicIPSnapshot } from '@/utils/probes/public-ip';
import { vedo } from '@/utils/tunnel/engine';
import { detectFormFactor, evaluateTunnelLivenessAndFire } from '../decisions';
import type { Run } from '../run';

const STATUS_TIMEOUT_MS = 5_000;
const PROBE_TIMEOUT_MS = 8_000;
const DATA_PLANE_PROBE_RETRY_MIN_MS = 5_000;
const DATA_PLANE_PROBE_RETRY_MAX_MS = 10_000;

/** These legs leave through addresses that no node list names. */
function isSoftValidateOnlyOutbound(tag: string | null): boolean {
  const name = tag?.toLowerCase() ?? '';
  return name === 'vless-reality' || name.startsWith('vless-fb');
}

const computeProbeRetryDelayMs = (): number =>
  Math.round(
    DATA_PLANE_PROBE_RETRY_MIN_MS + Math.random() * (DATA_PLANE_PROBE_RETRY_MAX_MS - DATA_PLANE_PROBE_RETRY_MIN_MS),
  );

export const readEngineStatus = (run: Run): Promise<string> =>
  run.wait(within(vedo().getStatus(), STATUS_TIMEOUT_MS, 'unknown'));

/** An answer from before a repair says nothing about the tunnel after it. */
export const fetchExitIp = (timeoutMs: number): Promise<string | null> =>
  fetchPublicIPSnapshot(true, timeoutMs, { forceRefresh: true });

export function validateDataPlaneProbeResult({ supervision }: Run, ip: string | null): boolean {
  if (ip === null) return false;
  const { expectedExitIps } = supervision.unproven ?? supervision.kept;
  const isExpected = expectedExitIps.length === 0 || expectedExitIps.includes(ip);
  if (!isExpected && !isSoftValidateOnlyOutbound(vedo().getSelectedSubOutbound())) {
    const previousExitIp = supervision.lastKnownExitIp;
    logApp('warn', '[ReconnectManager] unexpected exit IP', { ip, expectedExitIps, previousExitIp });
    return false;
  }
  supervision.lastKnownExitIp = ip;
  return true;
}

const probeDataPlane = async (run: Run): Promise<boolean> =>
  validateDataPlaneProbeResult(run, await run.wait(fetchExitIp(PROBE_TIMEOUT_MS)));

/** None of its legs has ever answered. In a dead spot no other leg does either, nor the service; the merged entry has no other. */
function isServerDead({ supervision: { kept }, outage }: Run): boolean {
  if (kept.connectionMode === 'vless_merged' || vedo().hasMainPoolAnswered() !== false) return false;
  return outage === null || vedo().getUrltestPoolSize() > 0;
}

/** The echo services may be what is down: a native service that beats is believed, unless the server is dead. */
function isAliveAllTheSame(run: Run): boolean {
  const { nativeAlive } = run.supervision;
  const native = nativeAlive && { ...nativeAlive, ageMs: Date.now() - nativeAlive.takenAt };
  const liveness = evaluateTunnelLivenessAndFire({
    native,
    urltestAliveOutboundCount: isServerDead(run) ? 0 : 1,
    formFactor: detectFormFactor(),
  });
  return liveness.verdict === 'alive';
}

/** Whether the engine is up and traffic leaves where it should. Rejects only when the run is aborted. */
export async function verifyTunnel(run: Run): Promise<boolean> {
  const status = await readEngineStatus(run);
  if (status !== 'started' && status !== 'connected') return false;
  if (await probeDataPlane(run)) return true;
  await run.sleep(computeProbeRetryDelayMs());
  return (await probeDataPlane(run)) || isAliveAllTheSame(run);
}
