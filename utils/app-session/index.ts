export { getAppSessionId, nextPlaybackAttemptId } from './ids';
