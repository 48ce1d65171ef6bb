export { isIsolatedTestInFlight, onIsolatedTest } from './flight';
export { runIsolatedDiagnosticTest } from './run';
export type { IsolatedTestParams, IsolatedTestPhase, IsolatedTestReason, IsolatedTestResult } from './types';
