import { DEFAULT_CN_ANYCAST_BLOCKLIST, VLESS_GE_TAG_PREFIX } from '@/settings/engine';
import { matchCidr } from '@/utils/common/cidr';
import { fireMarker } from '@/utils/fire-marker';
import { vedo } from '../..';
import { isCnAnycastBlockedCarrier } from '../../profile/mainland-network';
import type { PreferredEndpoint } from '../../profile/vless';
import { carrierFields, resolveCarrierSnapshotForProfileBuild } from '../carrier';
import type { Outbound } from '../outbound';
import type { Random } from '../sources';
import { prepareWorker, readWorkers } from '../vless/config';
import { ownWays, vlessOutbound } from '../vless/outbound';

const filterCnAnycastBlockedEndpoints = (endpoints: readonly PreferredEndpoint[], carrierSlug: string) =>
  endpoints.filter(
    ({ address }) => !isCnAnycastBlockedCarrier(carrierSlug) || !matchCidr(address, DEFAULT_CN_ANYCAST_BLOCKLIST),
  );

/** Tells the session and the log which carrier the workers' endpoints are chosen for. */
function announceCarrier(workersCount: number): string {
  const info = resolveCarrierSnapshotForProfileBuild();
  const fields = carrierFields(info);
  const { carrierSlug } = fields;
  vedo.setActiveCarrierSlug(carrierSlug);
  const result = isCnAnycastBlockedCarrier(carrierSlug);
  const skipped = carrierSlug === '' ? 'skipped-slug-empty' : 'skipped-slug-not-in-blocklist';
  fireMarker('sprint28-w4-f1-evaluate', {
    ...fields,
    networkOperator: info?.networkOperator ?? '',
    result,
    reason: result ? 'fired' : skipped,
    workersCount,
  });
  return carrierSlug;
}

/** One egress leg for each endpoint of each usable worker. */
export function buildGoogleEgressOutboundsFromWorkers(
  vlessWorkers: unknown,
  overridePreferredIPs: unknown,
  random: Random,
): Outbound[] {
  const rows = readWorkers(vlessWorkers);
  if (rows.length === 0) return [];
  const carrierSlug = announceCarrier(rows.length);
  return rows
    .flatMap((row) => {
      const worker = prepareWorker(row, overridePreferredIPs);
      if (!worker?.isUsable) return [];
      return ownWays({ ...worker, endpoints: filterCnAnycastBlockedEndpoints(worker.endpoints, carrierSlug) });
    })
    .map((way, at) => vlessOutbound(`${VLESS_GE_TAG_PREFIX}${at + 1}-ge`, way, random));
}
