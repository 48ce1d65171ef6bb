export { isIsolatedTestInFlight, runIsolatedDiagnosticTest } from './run';
export type { IsolatedTestParams, IsolatedTestPhase, IsolatedTestReason, IsolatedTestResult } from './types';
