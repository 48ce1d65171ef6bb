export { fireAndForgetScopeGate } from './gate';
export {
  cancelVpnProbes,
  createVpnProbeAbortController,
  getVpnProbeScope,
  isVpnProbeScopeActive,
  type VpnProbeAbortLink,
  type VpnProbeScope,
} from './scope';
