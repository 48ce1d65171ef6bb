/*
 * Launches the extra probes and markers of a run in the background and returns without waiting for
 * them. Nothing reads the results of the batch, and one that fails does not hold up the others.
 * The throughput delta stands apart from the batch and is sent only when the run's download ended
 * with 'ok'.
 */
import {
  emitAxisDLegThroughputDelta,
  emitGoogleA1DohMarker,
  emitPerCarrierHy2DegradeMarker,
  emitPerDomainByteSnapshot,
  emitRealAppGvFlowMarker,
  emitTelegramDcConnectMarker,
  emitWhatsappA1DohMarker,
  emitYtGooglevideoBoundedRangeMarker,
  emitYtMultiClientFallbackMarker,
  emitYtVideoplaybackReachMarker,
} from '@/utils/probes/native';
import {
  runLivestreamReachBatch,
  runTelegramReachBatch,
  runWhatsappChatDnsBatch,
  runWhatsappReachBatch,
} from '@/utils/probes/reach';
import { fetchAndApplyContentReachConfig } from '@/utils/routing/content-reach';
import type { Measurements } from './measure';

/** Measures what no summary waits for. Each of these writes its own findings to the log. */
export function startFollowUps({ node, throughput }: Measurements): void {
  // allSettled does not reject when a member does, so the dropped promise raises no unhandled
  // rejection. It covers rejected promises, not something thrown outright while the list is built.
  void Promise.allSettled([
    fetchAndApplyContentReachConfig(),
    runLivestreamReachBatch(),
    runWhatsappReachBatch(),
    runTelegramReachBatch(),
    runWhatsappChatDnsBatch(),
    emitWhatsappA1DohMarker(),
    emitTelegramDcConnectMarker(),
    emitYtVideoplaybackReachMarker(node),
    emitYtMultiClientFallbackMarker(node),
    emitYtGooglevideoBoundedRangeMarker(node),
    emitGoogleA1DohMarker(),
    emitRealAppGvFlowMarker(node),
    emitPerCarrierHy2DegradeMarker(node),
    emitPerDomainByteSnapshot(),
  ]);
  if (throughput.failmode !== 'ok') return;
  emitAxisDLegThroughputDelta({
    probeLegTag: throughput.chosenLegTag,
    productionLegTag: throughput.chosenLegTag,
    probeKbps: throughput.throughputKbps,
    windowMs: throughput.windowMs,
    perNodeId: node.nodeId,
  });
}
