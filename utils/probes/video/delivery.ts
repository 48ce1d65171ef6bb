import { VIDEO_EDGE_HOSTS } from '@/settings/content-probe';
import { unlessAborted } from '@/utils/common/deadline';
import type { ProbedNode } from '@/utils/probes/records';
import { getVpnProbeScope } from '@/utils/probes/scope';
import {
  computeSignedUrlAgeSeconds,
  emitV1EndpointReliabilityStats,
  fetchSignedUrlPool,
  type SignedUrlEntry,
} from '@/utils/probes/signed-urls';
import { vedo, type TunnelEngine } from '@/utils/tunnel/engine';
import { createEdgeHistory } from './edge-history';
import { probeOneVideoplaybackUrl, rejectUnsignedUrl, type PlaybackRun } from './playback';
import { syntheticUrl, urlHasSigParam } from './playback-url';
import { checkDataPlaneReady } from './readiness';
import type { VideoplaybackProbeResult } from './types';

const edges = createEdgeHistory();

function tellEngine(tell: (engine: TunnelEngine) => void): void {
  try {
    tell(vedo());
  } catch {
    // The engine only keeps a tally for its own reports; the findings stand without it.
  }
}

async function probePoolEntry(entry: SignedUrlEntry | null, run: PlaybackRun): Promise<VideoplaybackProbeResult> {
  if (!entry) return probeOneVideoplaybackUrl({ url: syntheticUrl(), urlSource: 'unsigned_fallback' }, run);
  const { url } = entry;
  if (!urlHasSigParam(url)) return rejectUnsignedUrl(url, run);

  const signedUrlAgeSeconds = computeSignedUrlAgeSeconds(entry) ?? undefined;
  const result = await probeOneVideoplaybackUrl({ url, urlSource: 'bo_published', signedUrlAgeSeconds }, run);
  if (result.segmentReachable) tellEngine((engine) => engine.recordAxisASignedVideoOk());
  // A probe that went with its tunnel says nothing about the edge.
  if (!run.signal.aborted) edges.note(entry, result.segmentReachable, run);
  return result;
}

async function probeEdges({ nodeId, protocol }: ProbedNode): Promise<VideoplaybackProbeResult[]> {
  // Taken once: a scope taken after a wait might be another tunnel's, or that of none.
  const { signal } = getVpnProbeScope();
  const pool = unlessAborted(fetchSignedUrlPool(), signal);
  const readiness = await checkDataPlaneReady(signal);
  if (!readiness) return [];

  const run = { nodeId, protocol, readiness, signal };
  const synthetic = await Promise.all(
    VIDEO_EDGE_HOSTS.map((host) => probeOneVideoplaybackUrl({ url: syntheticUrl(host), urlSource: 'synthetic' }, run)),
  );
  const entry = edges.pick(await pool);
  return signal.aborted ? synthetic : [...synthetic, await probePoolEntry(entry, run)];
}

/**
 * Whether video comes through the tunnel: three edges are asked without a signature, then one URL
 * of the backend's pool. When the tunnel goes, it ends at once with the rows it has. Never rejects.
 */
export async function probeAxisAVideoplaybackPool(node: ProbedNode): Promise<VideoplaybackProbeResult[]> {
  tellEngine((engine) => engine.fireActivePoolStateSnapshot('video_probe', { selected_node_id: node.nodeId }));
  const rows = await probeEdges(node);
  emitV1EndpointReliabilityStats();
  return rows;
}
