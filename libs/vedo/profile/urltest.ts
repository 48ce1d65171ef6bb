import { REFUSED_EGRESS_PROBE_HOSTS } from '@/settings/engine';
import {
  asFiniteNumber,
  asRecord,
  asTrimmedText,
  optionalBoolean,
  parseUrl,
  type JsonRecord,
} from '@/utils/common/check';
import { orNothing, trimmed, whenTrue } from './config-values';
import { parseGoogleEgressTiers } from './egress-tiers';

function egressProbeUrl(value: unknown): string | undefined {
  const url = parseUrl(asTrimmedText(value));
  const isWeb = url?.protocol === 'http:' || url?.protocol === 'https:';
  return isWeb && !REFUSED_EGRESS_PROBE_HOSTS.includes(url.hostname.toLowerCase()) ? trimmed(value) : undefined;
}

/** A node's wishes for the main URL test, under any of the names that the service has used. */
export function parseUrltestTuning(tuning: JsonRecord) {
  const firstNumber = (...names: string[]) =>
    names.map((name) => asFiniteNumber(tuning[name])).find((value) => value !== null) ?? undefined;
  const interrupt = [tuning.interrupt_exist_connections, tuning.interruptExistConnections].map(optionalBoolean);
  return {
    tolerance_ms: firstNumber('tolerance_ms', 'toleranceMs'),
    interval_ms: firstNumber('interval_ms', 'intervalMs'),
    idle_timeout_s: firstNumber('idle_timeout_s', 'idleTimeoutS', 'idle_timeout_seconds'),
    interrupt_exist_connections: interrupt[0] ?? interrupt[1],
  };
}

/** How the engine's URL tests choose among the legs. A block of egress tiers alone makes no record. */
export function compactUrltestConfig(config: JsonRecord, withoutEgress = false) {
  const tuning = asRecord(config.urltestConfig) ?? {};
  const egress = asRecord(config.googleEgressUrltest) ?? {};
  if (!withoutEgress && !orNothing(tuning) && !orNothing(egress)) return undefined;

  return orNothing({
    ...parseUrltestTuning(tuning),
    google_egress_probe_url: egressProbeUrl(egress.probeUrl ?? egress.probe_url),
    google_egress_interrupt_exist_connections: optionalBoolean(
      egress.interruptExistConnections ?? egress.interrupt_exist_connections,
    ),
    ge_tiers: parseGoogleEgressTiers(config.googleEgressTiers),
    google_egress_route_suppressed: whenTrue(withoutEgress),
  });
}
