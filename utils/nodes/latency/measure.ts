/*
 * Finds one latency for one node, by a TCP connection first and by web requests only when that
 * gives no time. The result names the tier that produced it and keeps the TCP reason, so a report
 * can tell why the first way failed even when a later one worked. Failures come back as a null
 * latency, not as a rejection.
 */
import type { Clock } from '@/utils/common/clock';
import { measureLatencyTcpConnect } from './tcp';
import type { LatencyProbeNode } from './types';
import { extractVlessDomain } from './vless-domain';
import { measureLatencyWeb } from './web';

export interface Measurement {
  latency: number | null;
  /** What the result was taken with. */
  finalTier: 'none' | 'tcp' | 'https-vless' | 'https' | 'http' | 'throw';
  reason: string;
  tcpReason: string;
}

const TLS_PORTS = [443, 8443];

/** Takes the time of a connection to the node, or failing that of a request to it. */
async function measureLatency(node: LatencyProbeNode, clock: Clock): Promise<Measurement> {
  const { ip, port, nodeType, config } = node;
  const { latency, reason: tcpReason } = await measureLatencyTcpConnect(ip, port);
  if (latency !== null) return { latency, finalTier: 'tcp', reason: tcpReason, tcpReason };
  const failed: Measurement = { latency: null, finalTier: 'none', reason: tcpReason, tcpReason };

  const domain = nodeType === 'vless' ? extractVlessDomain(config) : null;
  if (domain !== null) {
    const ms = await measureLatencyWeb('https', domain, 443, clock);
    // A node with a domain is judged by that alone: when it does not answer, the address is not
    // tried.
    return ms === null ? failed : { latency: ms, finalTier: 'https-vless', reason: 'https_vless_ok', tcpReason };
  }
  if (ip === '') return failed;
  // Port 8443 gets https and then http on the same port, port 80 only http.
  for (const scheme of TLS_PORTS.includes(port) ? (['https', 'http'] as const) : (['http'] as const)) {
    const ms = await measureLatencyWeb(scheme, ip, port, clock);
    if (ms !== null) return { latency: ms, finalTier: scheme, reason: `${scheme}_ok`, tcpReason };
  }
  return failed;
}

export async function measureNode(node: LatencyProbeNode, clock: Clock): Promise<Measurement> {
  try {
    // Without this `await` a rejection would pass by the `catch`.
    return await measureLatency(node, clock);
  } catch {
    // One odd row must not end the measurement of the others.
    return { latency: null, finalTier: 'throw', reason: 'measure_throw', tcpReason: '' };
  }
}
