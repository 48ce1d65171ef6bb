export {
  bindVpnProbeScopeCancellation,
  contentProbeRun,
  fireAndForgetScopeGate,
  newContentProbeAbortController,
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
