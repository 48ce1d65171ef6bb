import { captivePortalState } from '@/utils/captive-portal';
import { hasTerminalCloseSinceLastOpen } from '@/utils/tunnel/tunnel-op';

/** The tunnel is being closed for good, or is down for a login page: the supervisor keeps its hands off it. */
export const isTunnelTaken = (): boolean =>
  hasTerminalCloseSinceLastOpen() || captivePortalState.isPausedForPortal();
