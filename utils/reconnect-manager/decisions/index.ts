export {
  AUTO_PROTOCOL_SWITCH_ESCALATION_TAG,
  detectAutoProtocolSwitchNoop,
  emitAutoProtocolSwitchNoopEvent,
  type AutoSwitchNoopCheck,
  type AutoSwitchNoopContext,
} from './auto-switch-noop';
export {
  detectFormFactor,
  evaluateTunnelLiveness,
  evaluateTunnelLivenessAndFire,
  type TunnelLivenessInput,
  type TunnelLivenessResult,
} from './liveness';
export {
  decideResumeRepair,
  escalateResumeRepair,
  type ResumeRepairDecision,
  type ResumeRepairInput,
} from './resume-repair';
