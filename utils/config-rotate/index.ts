export { classifyRotateError, humanizeError, type RotateFailure } from './failure';
export { markRotateAttempted, ROTATE_RATE_LIMIT_MS, rotateCooldownRemainingMs } from './rate-limit';
export { rotateVpnConfig, type RotationResult } from './request';
export { createConfigRotation, waitText, type RotationHost, type RotationState } from './rotation';
