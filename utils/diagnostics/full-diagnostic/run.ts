/*
 * Runs the three batteries of network probes in sequence and collects their results in one report,
 * which is logged only as counts. TCP and GFW targets are probed one at a time, while all
 * hostnames are resolved together. Progress goes to an optional callback.
 */
import { DEFAULT_DNS_HOSTNAMES, GFW_WELL_KNOWN_TARGETS } from '@/settings/full-diagnostic';
import { logApp } from '@/utils/logger';
import { probeGfwTarget, probeTcpTarget, resolveHostViaDoh } from './probes';
import { backendDnsHostname } from './targets';
import type { Battery, FullDiagnosticOptions, FullDiagnosticReport } from './types';

/**
 * A name for which every resolver failed is not counted here, since it has no answers that could
 * differ.
 */
export function countFindings({ tcpProbes, dnsProbes, gfwProbes }: FullDiagnosticReport) {
  return {
    tcpFailures: tcpProbes.filter(({ status }) => status === 'failure').length,
    dnsInconsistencies: dnsProbes.filter(({ inconsistencyDetected }) => inconsistencyDetected).length,
    gfwBlocked: gfwProbes.filter(({ status }) => status === 'failure').length,
  };
}

/** Ports, then names, then blocked sites. It gives a whole report even when nothing can be reached. */
export async function runFullDiagnostic(options: FullDiagnosticOptions): Promise<FullDiagnosticReport> {
  const { tcpTargets, gfwTargets = GFW_WELL_KNOWN_TARGETS, appVersion, onProgress } = options;
  // An explicit empty list is kept and skips the lookups; only a missing one brings in the
  // defaults.
  const hostnames = options.dnsHostnames ?? [...DEFAULT_DNS_HOSTNAMES, ...backendDnsHostname()];

  async function oneByOne<Target, Result>(
    battery: Battery,
    targets: readonly Target[],
    probe: (target: Target) => Promise<Result>,
  ): Promise<Result[]> {
    const results: Result[] = [];
    for (const target of targets) {
      // The count is of finished targets, so three targets report 0, 1 and 2 of 3 before their
      // probes, and 3 of 3 after the loop.
      onProgress?.(battery, results.length, targets.length);
      results.push(await probe(target));
    }
    onProgress?.(battery, results.length, targets.length);
    return results;
  }

  async function resolveAll() {
    onProgress?.('dns', 0, hostnames.length);
    const results = await Promise.all(hostnames.map((hostname) => resolveHostViaDoh(hostname)));
    onProgress?.('dns', hostnames.length, hostnames.length);
    return results;
  }

  // Properties are evaluated from top to bottom, so the timestamp is taken before the first probe,
  // and each await ends one battery before the next begins.
  const report: FullDiagnosticReport = {
    timestamp: new Date().toISOString(),
    platform: 'android',
    ...(appVersion && { appVersion }),
    tcpProbes: await oneByOne('tcp', tcpTargets, probeTcpTarget),
    dnsProbes: await resolveAll(),
    gfwProbes: await oneByOne('gfw', gfwTargets, probeGfwTarget),
    tracerouteAvailable: false,
    mtuAvailable: false,
  };
  logApp('info', '[NetworkDiagnostic] full report generated', countFindings(report));
  return report;
}
