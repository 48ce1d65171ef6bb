/*
 * Probes the running connection once more within a time budget, fires one marker with the outcome
 * and then fires three snapshots. When the tunnel is down or no earlier probe is known, the
 * measuring is skipped, but the marker and the snapshots still follow.
 */
import { devConsole } from '@/platform/console';
import { within } from '@/utils/common/deadline';
import { fireMarker } from '@/utils/fire-marker';
import { vedo } from '@/utils/tunnel/engine';
import { sources } from './sources';

const BUDGET_MS = 25_000;

const NOTHING = { hadArgs: false, probed: false, diagnosed: false, timedOut: false, delayMs: 0, hasVideo: false };

async function isTunnelUp(): Promise<boolean> {
  try {
    return ['started', 'connected'].includes(await vedo().getStatus());
  } catch {
    // No engine, no tunnel.
    return false;
  }
}

const succeeds = (work: Promise<unknown>) => work.then(() => true, () => false);

async function probeNow(): Promise<typeof NOTHING> {
  const args = (await isTunnelUp()) ? sources.getLastProbeArgs() : null;
  if (!args) return NOTHING;
  const startedAt = Date.now();
  const { nodeId, protocol } = args;
  const probe = sources.runContentPlaneProbe({ nodeId, protocol, trigger: 'manual' });
  // Both promises turn a failure into false, so one that fails early does not end the wait for the
  // other, and null is left to mean that the budget ran out.
  const results = await within(
    Promise.all([probe.then(({ stale }) => !stale, () => false), succeeds(sources.runPreflightDiagnostic('post-vpn'))]),
    BUDGET_MS,
    null,
  );
  const { summary, recordedAt } = sources.getLastContentPlaneProbeSnapshot();
  // A recording older than the start belongs to an earlier probe and does not count: with a start
  // at 5000, one made at 4900 leaves hasVideo false.
  return {
    hadArgs: true,
    probed: results?.[0] ?? false,
    diagnosed: results?.[1] ?? false,
    timedOut: results === null,
    delayMs: Date.now() - startedAt,
    hasVideo: Boolean(summary?.videoPlayback) && recordedAt >= startedAt,
  };
}

/** Measures the connection once more, so that the logs of a member's report hold its present state. */
export async function prewarmManualReport(): Promise<void> {
  const result = await probeNow();
  fireMarker('sprint30-manual-report-timing', {
    had_last_probe_args: result.hadArgs,
    probe_completed: result.probed,
    preflight_completed: result.diagnosed,
    preflight_phase: 'post-vpn',
    timed_out: result.timedOut,
    delay_ms: result.delayMs,
    segment_present: result.hasVideo,
    timeout_budget_ms: BUDGET_MS,
  });
  const snapshots = [
    () => vedo().fireActivePoolStateSnapshot('manual_report'),
    () => vedo().fireFlowSnapshotForManualReport(),
    () => sources.fireManualReportUiSnapshot(),
  ];
  // Each snapshot has its own catch, so a failing one does not keep the later ones from being
  // fired.
  for (const fire of snapshots) {
    try {
      await fire();
    } catch (error) {
      devConsole.warn('[reportLogs] snapshot failed:', error);
    }
  }
}
