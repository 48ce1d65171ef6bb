import type { Clock } from '@/utils/common/clock';
import type {
  ContentPlaneProbeArgs,
  ContentPlaneProbeSnapshot,
  ContentPlaneProbeSummary,
} from '@/utils/probes/records';
import { isConnectionSwitchInFlight } from '@/utils/tunnel/connection-switch';
import { startFollowUps } from './follow-ups';
import { measure, type Measurements } from './measure';
import { createRenderOutcome } from './render-outcome';
import { reportMeasurements, reportSummary } from './report';
import { presentTunnel, type Tunnel } from './tunnel';

/** Longer than the probes' own time-outs allow: the app was held up, and the times mean little. */
const STALE_AFTER_MS = 45_000;

/** What a run has to say when its tunnel has gone. */
function suppressed() {
  return { total: 0, pass: 0, fail: 0, results: [], stale: true, switchSuppressed: isConnectionSwitchInFlight() };
}

function tally({ sites, videoPlayback, delivery, throughput }: Measurements) {
  const counted = sites.filter((site) => !site.diagnostic_only_not_verdict);
  const pass = sites.filter((site) => site.ok).length;
  const videoPass = counted.filter((site) => site.ok).length;
  return {
    total: sites.length,
    pass,
    fail: sites.length - pass,
    videoPass,
    videoFail: counted.length - videoPass,
    videoTotal: counted.length,
    videoArtifactExcluded: sites.length - counted.length,
    results: sites,
    videoPlayback,
    segment_reachable_any: delivery.length > 0 ? delivery.some((row) => row.segmentReachable) : null,
    sustained_kbps: throughput.failmode === 'ok' ? throughput.throughputKbps : null,
  };
}

/** The runs of the content probe, and what the last of them found. */
export function createRuns(clock: Clock) {
  const refreshRenderOutcome = createRenderOutcome();
  let snapshot: ContentPlaneProbeSnapshot = { summary: null, recordedAt: 0 };
  /** The tunnel of the newest run, until that has measured or is written off. */
  let measuring: Tunnel | null = null;
  /** How often the app has left the screen. */
  let departures = 0;

  /** Says whether a run was measuring. Its requests go on. */
  function writeOffRun(): boolean {
    const wasMeasuring = measuring?.isPresent() ?? false;
    measuring = null;
    return wasMeasuring;
  }

  async function measureThrough(tunnel: Tunnel, args: ContentPlaneProbeArgs): Promise<Measurements> {
    measuring = tunnel;
    try {
      return await measure(args);
    } finally {
      if (measuring === tunnel) measuring = null;
    }
  }

  /** `onStart` is called when there is a tunnel, and the run begins to measure. */
  async function run(args: ContentPlaneProbeArgs, onStart?: () => void): Promise<ContentPlaneProbeSummary> {
    const asked = { trigger: args.trigger, nodeId: args.nodeId, protocol: args.protocol };
    const tunnel = presentTunnel(clock);
    const startedAt = clock.now();
    const departuresBefore = departures;
    const nothing = () => ({ ...asked, elapsedMs: clock.now() - startedAt, ...suppressed() });
    if (!(await tunnel.isUp())) return nothing();

    onStart?.();
    const measured = await measureThrough(tunnel, args);
    const state = await tunnel.state();
    if (state === 'gone') return nothing();

    if (state === 'up') startFollowUps(measured);
    reportMeasurements(measured, args);
    const elapsedMs = clock.now() - startedAt;
    const stale = departures > departuresBefore || elapsedMs > STALE_AFTER_MS;
    const firstFrame = await refreshRenderOutcome();
    const summary = { ...asked, ...tally(measured), elapsedMs, stale, first_frame_rendered_any: firstFrame };
    if (!tunnel.isPresent()) return { ...summary, ...suppressed() };

    snapshot = { summary, recordedAt: clock.now() };
    reportSummary(summary, measured);
    return summary;
  }

  return {
    run,

    /**
     * Measures whether real content comes through the tunnel, now and whatever else is running.
     * A run without a tunnel sends nothing; one that loses it or meets a switch records nothing and sends no event.
     */
    runContentPlaneProbe: (args: ContentPlaneProbeArgs): Promise<ContentPlaneProbeSummary> => run(args),
    getLastContentPlaneProbeSnapshot: (): ContentPlaneProbeSnapshot => ({ ...snapshot }),
    writeOffRun,

    /** A run that goes on while the app is off the screen ends stale. Says whether there was one. */
    leaveScreen(): boolean {
      departures += 1;
      return writeOffRun();
    },
  };
}

export type Runs = ReturnType<typeof createRuns>;
