export {
  beginLookForTunnel,
  claimTunnel,
  hasTerminalCloseSinceLastOpen,
  onTerminalClose,
  reportReapedPostOpen,
  runTunnelOp,
  setTunnelLockReporter,
  shouldReapOpen,
  supersedeTunnel,
  TUNNEL_CLOSE_WAIT_MS,
  TUNNEL_OPEN_WAIT_MS,
  tunnelOpHolder,
  type TunnelClaim,
  type TunnelOpContext,
} from './lock';
export { reapStoppedTunnel } from './reap';
export { safeStopVpn, type SafeStopResult } from './safe-stop';
