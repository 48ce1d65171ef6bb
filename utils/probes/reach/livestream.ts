import { BRAND_FEATURES } from '@/utils/brand';
import { fireMarker } from '@/utils/fire-marker';
import { isUatBuild } from '@/utils/backend/build-flavour';
import { readExitAxis } from '@/utils/probes/native';
import { getFiveSiteProbeSites, getLivestreamReachSites, withFiveSiteProbeSites } from '@/utils/routing/content-reach';
import { getConnectionModeSnapshot, probeModeFields } from '@/utils/routing/mode';
import { probeInTurns, sampleReachSites, type ReachBatchOptions } from './batch';
import { CONTENT_REACH_MARKER, contentReachFields } from './marker-fields';
import type { ReachProbeResult } from './probe';

const BATCH_LIMIT_MS = 30_000;

function countHostsWithTitle(results: readonly ReachProbeResult[], hash: number): number {
  if (hash === 0) return 0;
  return new Set(results.filter(({ titleHash }) => titleHash === hash).map(({ host }) => host)).size;
}

/** Reports which livestream sites the tunnel reaches. A test build also reports the sites of the routing mode. */
export async function runLivestreamReachBatch({ sampleN }: ReachBatchOptions = {}): Promise<void> {
  const withMode = BRAND_FEATURES.connectionMode && isUatBuild();
  const modeBefore = getConnectionModeSnapshot();
  const fiveSites = withMode ? getFiveSiteProbeSites() : [];
  const sites = sampleReachSites(withFiveSiteProbeSites(getLivestreamReachSites(), fiveSites, withMode), sampleN);
  const exit = readExitAxis();
  const results = await probeInTurns(sites, { name: 'livestream', limitMs: BATCH_LIMIT_MS });
  const modeFields = withMode && probeModeFields(modeBefore, getConnectionModeSnapshot());

  for (const result of results) {
    // One title on several hosts is a filter's page, which shows only once all results are in.
    const sharedCount = countHostsWithTitle(results, result.titleHash);
    const isSuspect = result.walledStatus === 'reached' && sharedCount >= 2;
    fireMarker(CONTENT_REACH_MARKER, {
      probe_type: 'livestream_title',
      ...contentReachFields(result, exit),
      ...(fiveSites.some(({ host }) => host === result.host) && { host: undefined }),
      walled_status_observed: isSuspect ? 'suspected_splash' : result.walledStatus,
      walled_status_pre_template: result.walledStatus,
      body_len: result.bodyLen,
      cf_mitigated: result.cfMitigated,
      datadome_challenged: result.datadomeChallenged,
      template_shared_count: sharedCount,
      claim_boundary: 'content_plane_reach_not_stream_playable',
      ...modeFields,
    });
  }
}
