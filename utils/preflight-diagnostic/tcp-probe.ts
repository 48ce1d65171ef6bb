import { tunnelTcp, type OpenTunnelTcp } from '@/platform/native-modules';
import { errorMessage } from '@/utils/common/check';
import { within } from '@/utils/common/deadline';
import { timedRequest } from '@/utils/probes/request';
import { inTcpTurn } from '@/utils/probes/tcp-turn';
import { errorKindOf, failedProbe } from './failure';
import type { PreflightProbeResult } from './types';

const TCP_CONNECT_TIMEOUT_MS = 3_000;
const TCP_CONNECT_OUTER_TIMEOUT_MS = 3_500;

type Finding = Omit<PreflightProbeResult, 'latencyMs'>;

async function connectRaw(open: OpenTunnelTcp, host: string, port: number): Promise<PreflightProbeResult> {
  const startedAt = Date.now();
  let socket: ReturnType<OpenTunnelTcp>;
  try {
    socket = open(host, port, TCP_CONNECT_TIMEOUT_MS);
  } catch (error) {
    const errorKind = `native_throw:${errorMessage(error).slice(0, 48)}`;
    return { ok: false, latencyMs: Date.now() - startedAt, errorKind };
  }
  const attempt = new Promise<Finding>((end) => {
    socket.on('connect', () => end({ ok: true, detail: 'tcp_connected_native' }));
    socket.on('timeout', () => end({ ok: false, errorKind: 'timeout' }));
    socket.on('error', ({ message }) => end({ ok: false, errorKind: errorKindOf(message) }));
  });
  const finding = await within(attempt, TCP_CONNECT_OUTER_TIMEOUT_MS, { ok: false, errorKind: 'outer_timeout' });
  socket.destroy();
  return { ...finding, latencyMs: Date.now() - startedAt };
}

async function connectByHttps(host: string, port: number): Promise<PreflightProbeResult> {
  const options = { timeoutMs: TCP_CONNECT_TIMEOUT_MS };
  const outcome = await timedRequest(`https://${host}:${port}/`, options, ({ status }) => status);
  const latencyMs = outcome.elapsedMs;
  if (!outcome.failed) return { ok: true, latencyMs, detail: `https-fallback HTTP ${outcome.value}` };
  const failure = failedProbe(outcome);
  // A certificate that does not fit the address still came from a server.
  return outcome.kind === 'tls' ? { ...failure, ok: true, detail: 'tls_cert_mismatch_likely_ok' } : failure;
}

export async function probeTcpConnect(host: string, port: number): Promise<PreflightProbeResult> {
  const open = tunnelTcp();
  return open ? inTcpTurn(open, () => connectRaw(open, host, port)) : connectByHttps(host, port);
}
