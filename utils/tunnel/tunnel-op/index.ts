export {
  beginLookForTunnel,
  beginUnlockedOpen,
  getLastTerminalCloseSeq,
  hasTerminalCloseSinceLastOpen,
  isOpenSuperseded,
  isTunnelEnding,
  reportReapedPostOpen,
  runTunnelOp,
  setTunnelLockReporter,
  shouldReapOpen,
  supersedeTunnel,
  TUNNEL_CLOSE_WAIT_MS,
  TUNNEL_OPEN_WAIT_MS,
  tunnelOpHolder,
  type TunnelOpContext,
  type UnlockedOpen,
} from './lock';
export { reapUnlockedOpen } from './reap';
export { safeStopVpn, type SafeStopResult } from './safe-stop';
