import { NETWORK_TEST_HOSTS } from '@/settings/network-test';
import type { Clock } from '@/utils/common/clock';
import { timedRequest } from '@/utils/probes/request';

const TIMEOUT_MS = 8_000;

export interface NetworkTestItem {
  host: string;
  /** Of the last reply, after redirects; null when none came. */
  code: number | null;
  /** What the reply says of its length, such as "12KB". */
  size?: string;
  latencyMs: number | null;
  /** The site has answered. An error status proves the way to it as well as any other. */
  ok: boolean;
}

function sizeText(contentLength: string | null): string | undefined {
  if (contentLength === null || !/^\d+$/.test(contentLength)) return undefined;
  return `${Math.max(1, Math.round(Number(contentLength) / 1024))}KB`;
}

async function testSite(host: string, clock: Clock): Promise<NetworkTestItem> {
  const outcome = await timedRequest(`https://${host}/`, { timeoutMs: TIMEOUT_MS, clock }, ({ header }) =>
    sizeText(header('content-length')),
  );
  if (outcome.failed) return { host, code: null, latencyMs: null, ok: false };
  return { host, code: outcome.head.status, size: outcome.value, latencyMs: outcome.headMs, ok: true };
}

/** Asks all sites at once whether they answer, and reads no body. Never rejects. */
export const testSites = (clock: Clock) => Promise.all(NETWORK_TEST_HOSTS.map((host) => testSite(host, clock)));
