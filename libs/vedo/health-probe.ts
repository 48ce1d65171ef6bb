import { DNS_HEALTH_HOSTS } from '@/settings/preflight';
import type { DnsHealth } from '@/utils/dns-death';
import { probeInTunnelDomainResolve } from '@/utils/preflight-diagnostic';
import { fetchRawIpSnapshot } from '@/utils/probes/public-ip';

const RAW_IP_TIMEOUT_MS = 8_000;

/** Whether the tunnel carries a request to an address, and one to a name. After an abort the answer means nothing. */
export async function probeCompositeHealth(signal: AbortSignal): Promise<DnsHealth> {
  const rawIpOk = (await fetchRawIpSnapshot(RAW_IP_TIMEOUT_MS, signal)) !== null;
  for (const host of DNS_HEALTH_HOSTS) {
    if (signal.aborted) break;
    if ((await probeInTunnelDomainResolve(host, signal)).ok) return { rawIpOk, domainOk: true };
  }
  return { rawIpOk, domainOk: false };
}
