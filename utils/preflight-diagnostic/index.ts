export { C13_SECONDARY_DOH_ALT_PORT_ENDPOINTS, F4_CONTROL_DOH_ENDPOINTS } from '@/settings/resolvers';
export { waitForUrltestConvergence } from './convergence';
export { logDiagnosticDiff, type PreflightDiff } from './diff';
export { runDnsPoisonDetect } from './dns-poison';
export { probeDohResolveACompound } from './dns-probes';
export { probeInTunnelDomainResolve } from './page-probes';
export { provideDnsDeathWatcher, runPreflightDiagnostic } from './run';
export type { DnsPoisonVerdict, PreflightDiagnosticResult, PreflightPhase } from './types';
