import { fireMarker } from '@/utils/fire-marker';
import type { ThroughputCounters } from '@/utils/tunnel/engine';

interface Findings {
  signed_video_ok_count: number;
  first_frame_rendered: boolean | null;
  render_null_reason: string | null;
}

const NOTHING_SEEN: Findings = { signed_video_ok_count: 0, first_frame_rendered: null, render_null_reason: null };

/** What went through the running tunnel: its bytes, and the video that probes and player got. */
export function createFlowAccounting(latestThroughput: () => ThroughputCounters | null) {
  let seen = NOTHING_SEEN;

  return {
    recordAxisASignedVideoOk(): void {
      seen = { ...seen, signed_video_ok_count: seen.signed_video_ok_count + 1 };
    },

    recordRenderOutcome(firstFrameRendered: boolean | null, renderNullReason: string | null): void {
      seen = { ...seen, first_frame_rendered: firstFrameRendered, render_null_reason: renderNullReason };
    },

    fireFlowSnapshotForManualReport(): void {
      const { uplinkTotal = 0, downlinkTotal = 0 } = latestThroughput() ?? {};
      const traffic = { uplink_total: uplinkTotal, downlink_total: downlinkTotal };
      fireMarker('vpn-flow-accounting', { trigger: 'manual_report', ...traffic, ...seen });
    },

    forget(): void {
      seen = NOTHING_SEEN;
    },
  };
}
