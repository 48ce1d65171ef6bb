/*
 * Asks resolvers for a host's IPv4 addresses over HTTPS and shapes the outcome in two ways.
 * `judge` turns a lookup into a probe result for the diagnostic, while `firstAddress` reduces it
 * to an address or null for the poison check. The system lookup differs: it sends a plain HTTP
 * request and reads the resolver's health from how that ends.
 */
import { CLOUDFLARE_DOH_ENDPOINT, F4_CONTROL_DOH_ENDPOINTS, GOOGLE_DOH_ENDPOINT } from '@/settings/resolvers';
import { aRecordsUrl, ASK_FOR_DNS_JSON, readARecords, timedRequest, type RequestOutcome } from '@/utils/probes/request';
import { errorKindOf, failedProbe } from './failure';
import type { PreflightProbeResult } from './types';

const DOH_PROBE_TIMEOUT_MS = 3_000;

type Lookup = Promise<RequestOutcome<string[]>>;

function lookUp(host: string, endpoint: string, headers?: Record<string, string>): Lookup {
  const options = { timeoutMs: DOH_PROBE_TIMEOUT_MS, headers };
  return timedRequest(aRecordsUrl(endpoint, host), options, (reply) => reply.json().then(readARecords));
}

async function judge(lookup: Lookup): Promise<PreflightProbeResult> {
  const outcome = await lookup;
  if (outcome.failed) return failedProbe(outcome);
  const { value: addresses, head, elapsedMs } = outcome;
  const detail = addresses.slice(0, 3).join(',') || `HTTP ${head.status}`;
  // A good reply without addresses is still a failure: `ok` is false, `detail` reads 'HTTP 200'
  // and no `errorKind` is set.
  return { ok: head.ok && addresses.length > 0, latencyMs: elapsedMs, detail };
}

/**
 * A failed request and an empty answer both give null, so callers cannot tell them apart.
 */
async function firstAddress(lookup: Lookup): Promise<string | null> {
  const outcome = await lookup;
  return outcome.failed ? null : (outcome.value[0] ?? null);
}

export const probeCfDoh = (host: string) => judge(lookUp(host, CLOUDFLARE_DOH_ENDPOINT, ASK_FOR_DNS_JSON));
export const probeGoogleDoh = (host: string) => judge(lookUp(host, GOOGLE_DOH_ENDPOINT));

export const probeDohResolveA = (host: string, endpoint: string = CLOUDFLARE_DOH_ENDPOINT) =>
  firstAddress(lookUp(host, endpoint, ASK_FOR_DNS_JSON));

/** A script cannot read what the device's resolver answers, so a public one stands in for it. */
export const probeSystemResolveA = (host: string) => firstAddress(lookUp(host, GOOGLE_DOH_ENDPOINT));

/** The first address that any of the endpoints gives. */
export function probeDohResolveACompound(
  host: string,
  endpoints: readonly string[] = F4_CONTROL_DOH_ENDPOINTS,
): Promise<string | null> {
  // `Promise.any` would accept a null as the winner, so a null is turned into a rejection and a
  // slower endpoint can still answer.
  const ask = async (endpoint: string) =>
    (await probeDohResolveA(host, endpoint)) ?? Promise.reject(new Error(`doh_resolve_null:${endpoint}`));
  // Rejects only when every endpoint has failed or the list is empty; both become null.
  return Promise.any(endpoints.map(ask)).catch(() => null);
}

/** Whether the device's own resolver knows the name, told from the way in which a plain request ends. */
export async function probeSystemDnsLookup(host: string): Promise<PreflightProbeResult> {
  const options = { timeoutMs: DOH_PROBE_TIMEOUT_MS, cleartext: true };
  const outcome = await timedRequest(`http://${host}/`, options, ({ status }) => status);
  const latencyMs = outcome.elapsedMs;
  // Any status will do, even an error, because a reply proves that the name was resolved.
  if (!outcome.failed) return { ok: true, latencyMs, detail: `HTTP ${outcome.value} (dns_resolved)` };
  const told = errorKindOf(outcome.message.toLowerCase());
  // Only a failure of kind 'dns' counts against the resolver. A refused connection, say, gives
  // `ok: true` with its message as `errorKind`.
  return outcome.kind === 'dns'
    ? { ok: false, latencyMs, errorKind: 'dns_resolve_fail', detail: told }
    : { ok: true, latencyMs, errorKind: told, detail: 'dns_ok_but_transport_fail' };
}
