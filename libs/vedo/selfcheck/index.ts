/*
 * Runs a TCP check for each opened tunnel, and again on request, then sends the result to a marker
 * and to one listener. The counters and the last origin live in the closure: a run copies them at
 * its start and reads the counters again at its end, so a report shows whether its tunnel has been
 * replaced meanwhile.
 */
import { tunnelTcp } from '@/platform/native-modules';
import { fireMarker } from '@/utils/fire-marker';
import { createVpnProbeAbortController, getVpnProbeScope } from '@/utils/probes/scope';
import type { OpenOrigin, TunSelfcheckPath, TunTcpSelfcheckReport } from '@/utils/tunnel/engine';
import { quietly } from '../quietly';
import { measureTunnel, UNAVAILABLE } from './measure';

type Listener = (report: TunTcpSelfcheckReport) => void;

function fireReport(report: TunTcpSelfcheckReport): void {
  const { totalMs, openSeq, loadSeq, latestOpenSeq, latestLoadSeq, ...finding } = report;
  fireMarker('vpn413-tcp-selfcheck', {
    ...finding,
    total_ms: totalMs,
    open_seq: openSeq,
    load_seq: loadSeq,
    latest_open_seq: latestOpenSeq,
    latest_load_seq: latestLoadSeq,
  });
}

/** Checks each fresh tunnel, and numbers the opens and profile loads that a report is about. */
export function createTunSelfcheck() {
  let openSeq = 0;
  let loadSeq = 0;
  let lastOrigin: OpenOrigin | null = null;
  let slot: { owner: object; listener: Listener } | null = null;

  async function run(path: TunSelfcheckPath): Promise<void> {
    // Must be taken before the first wait. A load during the check then gives loadSeq 1 beside
    // latestLoadSeq 2.
    const launch = { path, origin: lastOrigin, openSeq, loadSeq };
    const startedAt = Date.now();
    const { controller, unlink } = createVpnProbeAbortController(getVpnProbeScope());
    // Without the native part, an attempt to connect throws.
    const finding = await measureTunnel(tunnelTcp(), controller.signal).catch(() => UNAVAILABLE);
    unlink();
    const latest = { latestOpenSeq: openSeq, latestLoadSeq: loadSeq };
    const report = { ...finding, ...launch, ...latest, totalMs: Date.now() - startedAt };
    fireReport(report);
    // The slot is read at the end of the run, so a listener set during the check still hears of it
    // and one cleared meanwhile does not.
    if (slot) quietly(slot.listener, report);
  }

  return {
    noteLoad(): void {
      loadSeq += 1;
    },

    noteOpened(path: TunSelfcheckPath, origin: OpenOrigin | null): void {
      openSeq += 1;
      lastOrigin = origin;
      void run(path);
    },

    /** Once more for the tunnel that is open. */
    runTunTcpSelfcheckNow: (path: TunSelfcheckPath): void => void run(path),
    getTunTcpSelfcheckSeqs: () => ({ openSeq, loadSeq }),

    setTunTcpSelfcheckListener(owner: object, listener: Listener): void {
      slot = { owner, listener };
    },
    ownsTunTcpSelfcheckListener: (owner: object): boolean => slot?.owner === owner,
    // Owners are compared by identity, so a late cleanup by a former owner leaves its successor's
    // listener in place.
    clearTunTcpSelfcheckListener(owner: object): boolean {
      const isOwner = slot?.owner === owner;
      if (isOwner) slot = null;
      return isOwner;
    },
  };
}
