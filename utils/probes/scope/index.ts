export {
  beginContentProbeRun,
  bindVpnProbeScopeCancellation,
  dropContentProbeRunHandle,
  fireAndForgetScopeGate,
  setContentProbeScheduleReset,
} from './content-probe';
export {
  cancelVpnProbes,
  createVpnProbeAbortController,
  getVpnProbeScope,
  isVpnProbeScopeActive,
  type VpnProbeAbortLink,
  type VpnProbeScope,
} from './scope';
