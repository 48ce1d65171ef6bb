/**
 * Complete engine profiles without the native builder. Nothing in the app imports this, and no
 * real engine has loaded its profiles. The builders need `warmSrsCacheDir` to have finished once.
 */
export { decideCarrierCmDnsOverride, parseCarrierDohBlocklist } from './carrier';
export {
  buildFallbackTierOutboundsFromProtocols,
  buildGoogleEgressTierOutbounds,
  detectDatacenterKindsInSeed,
} from './egress/tiers';
export { applyCellularDropList } from './node/drop-filters';
export { buildInProcessFullProfile } from './node/full-profile';
export { buildInProcessVlessPoolProfile } from './vless/profiles';
