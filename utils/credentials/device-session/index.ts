export {
  duringOwnSignOut,
  endUnrenewableSession,
  handleDeviceSessionRevoked,
  type ForcedSignOutOptions,
} from './forced-sign-out';
export {
  DEVICE_SESSION_REVOKED,
  isDeviceSessionRevoked,
  LEGACY_ACCOUNT_TERMINATED_CODES,
  legacyAccountTerminatedCode,
} from './signal';
