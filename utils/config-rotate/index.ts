export { humanizeError } from './failure';
export { markRotateAttempted, ROTATE_RATE_LIMIT_MS, rotateCooldownRemainingMs } from './rate-limit';
export { rotateVpnConfig } from './request';
export { createConfigRotation, waitText, type RotationHost } from './rotation';
