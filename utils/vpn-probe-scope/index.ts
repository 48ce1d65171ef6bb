export {
  cancelVpnProbes,
  createVpnProbeAbortController,
  getVpnProbeScope,
  isVpnProbeScopeActive,
  type VpnProbeAbortLink,
  type VpnProbeScope,
} from './scope';
