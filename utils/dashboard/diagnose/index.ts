import { stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { noteReopenedTunnel, probeContentPlane } from '@/utils/probes/content';
import { resetExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import type { DashboardContext } from '../context';
import type { OpenedTunnel } from '../events';
import { isSwitch } from '../rebuild/roads';
import { followContentBreaks } from './content-break';
import { createFindings } from './findings';
import { createPostVpnDiagnostic } from './post-connect';

/** A phone on the move reconnects often, and each diagnostic ends with a log report. */
const RECONNECT_DIAGNOSTIC_GAP_MS = 600_000;

/** Finds out whether a new tunnel carries what members come for, and acts when it does not. */
export function diagnoseStory(context: DashboardContext) {
  const { store, clock, events, actions } = context;
  const findings = createFindings(clock);
  const { runPostVpnDiagnosticAndMaybeAutoSwitch, noteDenied } = createPostVpnDiagnostic(context, findings);
  let lastReconnectDiagnosticAt = 0;

  function diagnoseReconnect(nodeId: number): void {
    const previous = lastReconnectDiagnosticAt;
    const now = clock.now();
    if (now - previous < RECONNECT_DIAGNOSTIC_GAP_MS) return;
    lastReconnectDiagnosticAt = now;
    logApp('info', '[PreflightDiagnostic] member reconnect post-vpn (no pre baseline)', { nodeId });
    // A run that measured nothing gives its turn back.
    const onA3Skipped = () => {
      if (lastReconnectDiagnosticAt === now) lastReconnectDiagnosticAt = previous;
    };
    runPostVpnDiagnosticAndMaybeAutoSwitch(nodeId, { userId: 0, suppressSlowProxy: true, onA3Skipped });
  }

  function diagnose({ road, nodeId, preflightPrePromise, openStartedAtMs }: OpenedTunnel): void {
    if (road !== 'first_connect' && !isSwitch(road)) {
      noteReopenedTunnel({ nodeId, protocol: 'sk6' });
      return road === 'net_reconnect' ? diagnoseReconnect(nodeId) : undefined;
    }
    void probeContentPlane({ nodeId, protocol: 'sk6', trigger: 'first-connect' });
    const options = { preflightPrePromise, userId: 0, openStartedAtMs, clearOnPostRanWithoutPre: isSwitch(road) };
    runPostVpnDiagnosticAndMaybeAutoSwitch(nodeId, options);
  }

  const start = (): Stop =>
    stopAll(
      events.on('opened', diagnose),
      events.on('denied', noteDenied),
      events.on('closed', () => {
        // A tunnel that died without a word has told nobody else.
        resetExitSnapshot();
        findings.clear();
        findings.autoSwitchNoApplyTimer.clear();
      }),
      // The attempt has made the probes forget a tunnel that stays up.
      events.on('closeFailed', () => {
        const { memberConnectedNodeId: nodeId } = store.get();
        if (nodeId !== null) noteReopenedTunnel({ nodeId, protocol: 'sk6' });
      }),
      followContentBreaks(context, findings),
      findings.autoSwitchNoApplyTimer.clear,
    );

  return {
    runPostVpnDiagnosticAndMaybeAutoSwitch,
    buildDiagnosticBaseConfig: () => actions.lane.buildBaseConfig(),
    start,
  };
}
