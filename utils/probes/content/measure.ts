/*
 * Runs one round of content probes and gathers the results into a single object, whose type is
 * derived from measure() itself. The site requests and the video probes start together, so the
 * round lasts about as long as its slowest member. Playback is not measured; a fixed record takes
 * its place.
 */
import { appInfo } from '@/platform/app-info';
import { PROBE_SITE_HOSTS, PROBE_VIDEO_ID } from '@/settings/content-probe';
import {
  CONTENT_PROBE_SITES,
  SYNTHETIC_ARTIFACT_SITE_LABELS,
  type ContentPlaneProbeArgs,
  type ContentProbeSiteResult,
  type VideoPlaybackResult,
} from '@/utils/probes/records';
import { probeSite } from '@/utils/probes/site';
import {
  probeAxisAVideoplaybackPool,
  probeAxisBTunnelThroughput,
  probeInnerTubePlayer,
  probeVideoSegmentReachability,
} from '@/utils/probes/video';

const DEVICE_NAME_CHARS = 32;

function deviceClass(): string {
  // With || an empty device name also falls through to the model. Only the name is cut, so the
  // result has at most 8 + 32 = 40 characters.
  return `android-${(appInfo.deviceName() || appInfo.deviceModel() || 'unknown').slice(0, DEVICE_NAME_CHARS)}`;
}

/** Retired, since a thumbnail proves no playback. The backend still reads its fields. */
function probeVideoPlayback(): VideoPlaybackResult {
  return {
    url: `https://${PROBE_SITE_HOSTS.thumbnails.host}/vi/${PROBE_VIDEO_ID}/maxresdefault.jpg`,
    videoPlayable: false,
    elapsedMs: 0,
    failmode: 'deprecated_skipped',
    error: 'deprecated_skipped',
  };
}

function isSyntheticVideoArtifact({ label, httpCode, bodyBytes }: ContentProbeSiteResult): boolean {
  // An empty 204 is flagged whatever its label; a 204 with bytes only if its label is listed.
  return SYNTHETIC_ARTIFACT_SITE_LABELS.includes(label) || (httpCode === 204 && !bodyBytes);
}

/** Sends all probes of a run at once. Each bounds itself, so the whole needs no deadline. */
export async function measure(args: ContentPlaneProbeArgs) {
  const node = { nodeId: args.nodeId, protocol: args.protocol };
  // Promise.all rejects as soon as one member does, so a probe has to return its failure as a
  // result or the whole round is lost.
  const [sites, segment, delivery, throughput, player] = await Promise.all([
    Promise.all(CONTENT_PROBE_SITES.map(probeSite)),
    probeVideoSegmentReachability(),
    probeAxisAVideoplaybackPool(node),
    probeAxisBTunnelThroughput(node),
    probeInnerTubePlayer(),
  ]);
  return {
    node,
    deviceClass: deviceClass(),
    sites: sites.map((site) => ({ ...site, diagnostic_only_not_verdict: isSyntheticVideoArtifact(site) })),
    videoPlayback: probeVideoPlayback(),
    segment,
    /** "Axis A" in reports. */
    delivery,
    /** "Axis B" in reports. */
    throughput,
    player,
  };
}

export type Measurements = Awaited<ReturnType<typeof measure>>;
