import { fireMarker, getLastGoogleEgressPoolBuildSnapshot } from '@/utils/fire-marker';
import { deriveExitIpClassFromIp } from '@/utils/probe-flight-registry';
import { deriveExitIpClass } from '@/utils/probes/native';
import { getExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import type { Measurements } from '../measure';

const POOL_KNOWN_FOR_MS = 120_000;

/** By the leg that carried the run's download. */
export function exitClassOf({ throughput }: Measurements): string {
  return deriveExitIpClass(throughput.chosenLegTag, getExitSnapshot()?.exitIp);
}

/** Fires when traffic leaves from a data centre and the profile has no other way to the video site. */
export function fireNoCleanEgress({ node }: Measurements): void {
  const pool = getLastGoogleEgressPoolBuildSnapshot();
  if (!pool || pool.totalLeaves > 0 || Date.now() - pool.observedAtMs > POOL_KNOWN_FOR_MS) return;
  const exitClass = deriveExitIpClassFromIp(getExitSnapshot()?.exitIp);
  if (exitClass !== 'as16509_datacenter') return;
  fireMarker('no-clean-egress-available', {
    exit_asn_class: exitClass,
    node_id: node.nodeId,
    protocol: node.protocol,
    pool_worker_count: pool.workerCount,
    pool_leg_count: pool.totalLeaves,
    protocols_available: pool.protocolsAvailable,
    pool_observation_source: 'native_materializer_built',
    claim_boundary: 'client_has_no_alternate_google_egress_not_login_wall_verdict',
  });
}
