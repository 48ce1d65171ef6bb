import { fireMarker } from '@/utils/fire-marker';
import { provideReportSources } from '@/utils/logs/report';
import { notifyMemberDisconnect } from '@/utils/member-connection/session';
import { runPreflightDiagnostic } from '@/utils/preflight-diagnostic';
import { getLastContentPlaneProbeSnapshot, getLastProbeArgs, runContentPlaneProbe } from '@/utils/probes/content';
import { setMemberDisconnectNotifier } from '@/utils/session-end';
import { setTunnelLockReporter } from '@/utils/tunnel/tunnel-op';

/**
 * Fills the places that services keep open for others which they cannot import themselves.
 * Each is filled with a call, not with the function itself, so that its module loads only when it is needed.
 */
export function joinServices(): void {
  setMemberDisconnectNotifier((reason) => notifyMemberDisconnect(reason));
  setTunnelLockReporter((event) => fireMarker('member-tunnel-lock', event));
  provideReportSources({
    getLastProbeArgs: () => getLastProbeArgs(),
    runContentPlaneProbe: (args) => runContentPlaneProbe(args),
    getLastContentPlaneProbeSnapshot: () => getLastContentPlaneProbeSnapshot(),
    runPreflightDiagnostic: (phase) => runPreflightDiagnostic(phase),
  });
}
