import { appInfo } from '@/platform/app-info';
import { utf8Decode } from '@/utils/common/codec';
import { logApp } from '@/utils/logger';
import { formatBatchedFailures } from '@/utils/logs/engine-log';
import { timedRequest } from '@/utils/probes/request';
import { createVpnProbeAbortController, type VpnProbeScope } from '@/utils/probes/scope';
import {
  CONNECTED_SERVICES,
  disconnectedServices,
  isLikelyPublicIp,
  RAW_IP_SERVICE,
  type IpEchoService,
} from './services';

const RAW_IP_TIMEOUT_MS = 5_000;
const MIN_BODY_TIMEOUT_MS = 1_000;
/** An answer is a few lines. What is longer is somebody's page, and not worth decoding. */
const LONGEST_ANSWER_BYTES = 16_384;
/** From this Android version on, one service is asked through the tunnel instead of all. */
const SINGLE_SERVICE_API_LEVEL = 36;

type IpFetchOutcome = { ip: string; error: null } | { ip: null; error: string };

async function fetchIpFromServiceVerbose(
  { name, url, responseType, extract }: IpEchoService,
  connected: boolean,
  timeoutMs: number,
  signal?: AbortSignal,
): Promise<IpFetchOutcome> {
  // An answer from a cache would name the address of before.
  const headers = {
    Accept: responseType === 'json' ? 'application/json' : 'text/plain',
    'Cache-Control': 'no-cache, no-store, must-revalidate',
    Pragma: 'no-cache',
  };
  const outcome = await timedRequest(url, { headers, timeoutMs, signal }, async (reply, timer) => {
    timer.restart(Math.max(MIN_BODY_TIMEOUT_MS, Math.floor(timeoutMs / 2)));
    return reply.ok ? extract(utf8Decode((await reply.bytes()).subarray(0, LONGEST_ANSWER_BYTES))) : null;
  });
  if (outcome.failed) return { ip: null, error: outcome.message };
  const { head, value: ip } = outcome;
  if (!head.ok) return { ip: null, error: `non-OK(status=${head.status})` };
  if (ip === null || !isLikelyPublicIp(ip)) return { ip: null, error: 'invalid-ip-extracted' };
  logApp('info', '[PublicIP] resolved', { connected, service: name, ip });
  return { ip, error: null };
}

/** Asks the services at once. The first address ends the others' requests, and so does the end of the tunnel. */
export async function askThroughTunnel(timeoutMs: number, scope: VpnProbeScope): Promise<string | null> {
  const isSingle = (appInfo.apiLevel() ?? 0) >= SINGLE_SERVICE_API_LEVEL;
  const services = isSingle ? CONNECTED_SERVICES.slice(0, 1) : CONNECTED_SERVICES;
  const { controller, unlink } = createVpnProbeAbortController(scope);
  const startedAt = Date.now();
  const failures: { name: string; error: string }[] = [];

  async function ask(service: IpEchoService): Promise<string> {
    const { ip, error } = await fetchIpFromServiceVerbose(service, true, timeoutMs, controller.signal);
    if (ip !== null) return ip;
    failures.push({ name: service.name, error });
    throw new Error(error);
  }

  const winner = await Promise.any(services.map(ask)).catch(() => null);
  if (failures.length > 0) {
    logApp('warn', '[PublicIP] services failed (batched)', {
      connected: true,
      attemptCount: services.length,
      failureCount: failures.length,
      durationMs: Date.now() - startedAt,
      failures: formatBatchedFailures(failures),
    });
  }
  controller.abort();
  unlink();
  return winner;
}

/** Asks one service after the other, the backend first. */
export async function askDirectly(timeoutMs: number): Promise<string | null> {
  for (const service of disconnectedServices()) {
    const { ip } = await fetchIpFromServiceVerbose(service, false, timeoutMs);
    if (ip !== null) return ip;
  }
  return null;
}

/** The exit's address, learned without name resolution. It is neither shared nor remembered. */
export async function fetchRawIpSnapshot(timeoutMs = RAW_IP_TIMEOUT_MS, signal?: AbortSignal): Promise<string | null> {
  return (await fetchIpFromServiceVerbose(RAW_IP_SERVICE, true, timeoutMs, signal)).ip;
}
