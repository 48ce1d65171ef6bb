export { CN_CIDR_LIST_VERSION, CN_REVERSE_PROXY_SUSPECT_CIDR } from '@/settings/address-classes';
export { completeProbeFlight, matchActiveProbe, registerProbeFlight } from './registry';
export {
  classifyResolvedIp,
  getProbeResolution,
  recordProbeResolution,
  resetProbeResolutionMap,
  type ResolvedIpClass,
} from './resolutions';
export { deriveCarrierReverseProxySuspected, deriveExitIpClassFromIp, matchesGoogleFamilyHostname } from './verdicts';
