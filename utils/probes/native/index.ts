export { v9EncodeBodySampleBase64 } from './body-sample';
export {
  deriveExitIpClass,
  deriveExitIpClassFromLeg,
  getCurrentChosenLegTag,
  isVpnLikelyAliveSync,
  normalizeSelectedSubOutboundToChosenLegTag,
  readExitAxis,
  type ExitAxis,
} from './exit';
export {
  emitPerCarrierHy2DegradeMarker,
  emitPerDomainByteSnapshot,
  emitRealAppGvFlowMarker,
  emitTelegramDcConnectMarker,
} from './flow-markers';
export { emitAxisDLegThroughputDelta } from './leg-throughput';
export {
  triggerCronetProbeOnce,
  triggerForegroundSnapshotProbeOnce,
  triggerPlayerRenderProbeOnce,
  triggerReadoutDetectorVectorOnce,
  triggerUidAttributionProbeOnce,
} from './one-shots';
export { deriveRenderNullReason } from './render-reason';
export { emitGoogleA1DohMarker, emitWhatsappA1DohMarker } from './resolver-markers';
export {
  readNativeSnapshot,
  readWhatsappSocketAttrib,
  readWhatsappSocketPhase,
  type WhatsappSocketPhase,
} from './snapshots';
export {
  emitYtGooglevideoBoundedRangeMarker,
  emitYtMultiClientFallbackMarker,
  emitYtVideoplaybackReachMarker,
} from './video-edge';
