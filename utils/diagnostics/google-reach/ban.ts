/*
 * Records a failed Google reach run against an outbound, and tells the rest of the app when that
 * failure causes a ban. The ban list keeps the count and decides; the steps here follow its
 * answer.
 */
import { reportConnectivity } from '@/utils/connectivity-reporter';
import { logApp } from '@/utils/logger';
import { recordOutboundFailure } from '@/utils/outbound-ban-list';
import { emitDiagnosticEvent } from '@/utils/diagnostics/events';
import { reconnectManager } from '@/utils/reconnect-manager';

const GOOGLE_REACH_BAN_THRESHOLD = 3;

/** Counts a run in which neither page came against its outbound, and makes a new ban known. */
export async function chargeOutbound(nodeId: number, outbound: string): Promise<void> {
  const record = await recordOutboundFailure(outbound, GOOGLE_REACH_BAN_THRESHOLD);
  const { newlyBanned, failCount, bannedUntil } = record;
  const data = { nodeId, outbound, failCount, newlyBanned, bannedUntil };
  logApp(newlyBanned ? 'warn' : 'info', '[GoogleReachProbe] outbound fail recorded', data);
  // Failures that bring no new ban end here, so one ban is announced once and not again at each
  // later failure.
  if (!newlyBanned) return;
  // For this event latencyMs carries the length of the ban, not a measured delay.
  reportConnectivity({
    nodeId,
    eventType: 'outbound_ban',
    protocol: outbound,
    errorCode: `consecutive_google_reach_fail:${failCount}`,
    latencyMs: record.banDurationMs,
    fromOutbound: outbound,
    outcome: 'fail',
  });
  emitDiagnosticEvent('youtube_still_broken', {
    source: 'outbound-ban-list',
    outboundTag: outbound,
    consecutiveFails: failCount,
    nodeId,
  });
  reconnectManager.requestUrltestReevaluate('outbound_banned');
}
