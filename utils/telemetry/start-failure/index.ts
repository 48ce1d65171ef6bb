export { beginStartFailureAttempt, getLatestStartAttemptId } from './attempts';
export { claimStartFailureReport } from './claims';
export { classifyAndroidStartFailure, formatStartFailureStatus, type StartFailureCategory } from './classify';
