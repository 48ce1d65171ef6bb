export {
  duringOwnSignOut,
  endUnrenewableSession,
  handleDeviceSessionRevoked,
  isOwnSignOutRunning,
  repeatSignOutNotice,
} from './forced-sign-out';
export {
  DEVICE_SESSION_REVOKED,
  isDeviceSessionRevoked,
  LEGACY_ACCOUNT_TERMINATED_CODES,
  legacyAccountTerminatedCode,
} from './signal';
