export { beginStartFailureAttempt, getLatestStartAttemptId } from './attempts';
