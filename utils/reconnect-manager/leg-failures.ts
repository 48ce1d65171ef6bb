/*
 * Keeps the times of recent failures for each outbound tag, and reports a tag once four fall
 * within 30 s, then at most once a minute. The log gets each such report; the connectivity report
 * needs a node id as well. Both maps live in the closure, so a new watch starts with no history.
 */
import { reportConnectivity } from '@/utils/connectivity-reporter';
import { logApp } from '@/utils/logger';
import type { LegFailKind } from './types';

const NATIVE_LEG_RST_WINDOW_MS = 30_000;
const NATIVE_LEG_RST_BAD_THRESHOLD = 4;
const NATIVE_LEG_BAD_REPORT_THROTTLE_MS = 60_000;
const MOST_TIMES_KEPT = 64;
const NAMELESS_TAGS = ['', 'unknown', 'none'];

/** Reports a leg on which connections fail in a storm. It only observes. */
export function createLegFailureWatch() {
  const failedAt = new Map<string, number[]>();
  const lastReportAt = new Map<string, number>();

  return function note(outboundTag: string, failKind: LegFailKind, nodeId: number | null): void {
    if (NAMELESS_TAGS.includes(outboundTag)) return;
    const now = Date.now();
    const recent = (failedAt.get(outboundTag) ?? []).filter((time) => time >= now - NATIVE_LEG_RST_WINDOW_MS);
    // The cap bounds the list in a storm, so a reported count never exceeds 64.
    const times = [...recent, now].slice(-MOST_TIMES_KEPT);
    failedAt.set(outboundTag, times);

    const failsInWindow = times.length;
    if (failsInWindow < NATIVE_LEG_RST_BAD_THRESHOLD) return;
    if (now - (lastReportAt.get(outboundTag) ?? 0) < NATIVE_LEG_BAD_REPORT_THROTTLE_MS) return;
    // Set before the node is checked, so a report without a node uses up the minute too.
    lastReportAt.set(outboundTag, now);
    logApp('warn', '[ReconnectManager] native per-leg RST storm (GAP-058, observe-only)', {
      outboundTag,
      failKind,
      failsInWindow,
      windowMs: NATIVE_LEG_RST_WINDOW_MS,
      nodeId,
    });
    if (nodeId === null) return;
    const errorCode = `native_leg_rst_storm_${failKind}_${failsInWindow}`;
    void reportConnectivity({ nodeId, eventType: 'fallback_switch', protocol: outboundTag, errorCode });
  };
}
