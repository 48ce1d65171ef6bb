import {
  RTT_PROBE_TARGET,
  SEARCH_SITE_HOST,
  SEARCH_SITE_URL,
  TCP_PROBE_TARGET_IP,
  TCP_PROBE_TARGET_PORT,
  VIDEO_SITE_DOMAIN,
  VIDEO_SITE_URL,
} from '@/settings/preflight';
import { CLOUDFLARE_DOH_HOST, GOOGLE_DOH_ENDPOINT } from '@/settings/resolvers';
import { errorMessage } from '@/utils/common/check';
import { guarded } from '@/utils/common/guarded';
import { afterOthers } from '@/utils/common/long-text';
import { completeProbeFlight, registerProbeFlight } from '@/utils/probe-flight-registry';
import { NO_ANSWERS, runDnsPoisonDetect } from './dns-poison';
import { probeCfDoh, probeGoogleDoh, probeSystemDnsLookup } from './dns-probes';
import { probeTlsHttps, probeTlsTiming } from './page-probes';
import { probeTcpRtt, runPacketSizeThresholdProbe } from './path-probes';
import { recordRun } from './record';
import { probeTcpConnect } from './tcp-probe';
import type { PreflightDiagnosticResult, PreflightPhase } from './types';

type Findings = Omit<PreflightDiagnosticResult, 'phase' | 'timestamp'>;

/** By these the engine's log tells a probe's failed connection from one of the member's apps. */
const FLIGHTS = Object.entries({
  'preflight.dns_cf_doh': CLOUDFLARE_DOH_HOST,
  'preflight.dns_google_doh': GOOGLE_DOH_ENDPOINT,
  'preflight.dns_system_youtube': VIDEO_SITE_DOMAIN,
  'preflight.tcp_google_443': TCP_PROBE_TARGET_IP,
  'preflight.tls_youtube': VIDEO_SITE_URL,
  'preflight.tls_timing_youtube': VIDEO_SITE_URL,
  'preflight.tls_timing_google': SEARCH_SITE_URL,
  'preflight.tcp_rtt_cf': RTT_PROBE_TARGET.host,
  'preflight.dns_poison_detect': SEARCH_SITE_HOST,
});

interface DnsDeathWatcher {
  observeDnsResolveOutcome(resolved: boolean): void;
}

let dnsDeathWatcher: DnsDeathWatcher | null = null;

/** Names who hears, after every run through a tunnel, whether names still resolve. */
export function provideDnsDeathWatcher(watcher: DnsDeathWatcher | null): void {
  dnsDeathWatcher = watcher;
}

// No probe is meant to reject. One that does must not take the findings of the others with it.
const unhandled = (error: unknown, length: number) => `unhandled:${errorMessage(error).slice(0, length)}`;
const lostProbe = (error: unknown) => ({ ok: false, latencyMs: 0, errorKind: unhandled(error, 48) });
const lostTiming = (error: unknown) => ({ ok: false, total_ms: 0, error: unhandled(error, 100) });
const lostRtt = (error: unknown) => ({ ok: false, samples: [], error: unhandled(error, 80) });
const lostVerdict = (error: unknown) => ({
  ...NO_ANSWERS,
  latencyMs: 0,
  errorKind: unhandled(error, 100),
  note: 'outer_throw',
});

const PROBES: { [Key in keyof Findings]: () => Promise<Findings[Key]> } = {
  dns_cf_doh: () => probeCfDoh(VIDEO_SITE_DOMAIN).catch(lostProbe),
  dns_google_doh: () => probeGoogleDoh(VIDEO_SITE_DOMAIN).catch(lostProbe),
  dns_system_youtube: () => probeSystemDnsLookup(VIDEO_SITE_DOMAIN).catch(lostProbe),
  tcp_google_443: () => probeTcpConnect(TCP_PROBE_TARGET_IP, TCP_PROBE_TARGET_PORT).catch(lostProbe),
  tls_youtube: () => probeTlsHttps(VIDEO_SITE_URL).catch(lostProbe),
  tls_timing_youtube: () => probeTlsTiming(VIDEO_SITE_URL).catch(lostTiming),
  tls_timing_google: () => probeTlsTiming(SEARCH_SITE_URL).catch(lostTiming),
  packet_size_threshold: () => runPacketSizeThresholdProbe().catch(() => []),
  tcp_rtt_cf: () => probeTcpRtt(RTT_PROBE_TARGET.host, RTT_PROBE_TARGET.port).catch(lostRtt),
  dns_poison_detect: () => runDnsPoisonDetect().catch(lostVerdict),
};

async function measure(): Promise<Findings> {
  // Starting some twenty requests takes its time. The connect that asked goes first; they start while it waits.
  await afterOthers();
  const findings = await Promise.all(Object.entries(PROBES).map(async ([key, probe]) => [key, await probe()]));
  return Object.fromEntries(findings) as Findings;
}

/** Measures the same ten things before a tunnel and through it. It never rejects, and no tunnel's end stops it. */
export async function runPreflightDiagnostic(phase: PreflightPhase): Promise<PreflightDiagnosticResult> {
  for (const [label, target] of FLIGHTS) registerProbeFlight(label, target);
  const findings = await measure();
  for (const [label] of FLIGHTS) completeProbeFlight(label);

  const result = { phase, timestamp: new Date().toISOString(), ...findings };
  recordRun(result);
  if (phase === 'post-vpn') {
    const resolved = findings.dns_system_youtube.errorKind !== 'dns_resolve_fail';
    guarded(() => dnsDeathWatcher?.observeDnsResolveOutcome(resolved));
  }
  return result;
}
