export { recordLoginDeviceBinding, readLoginDeviceBinding, type LoginDeviceBinding } from './binding-record';
export { metadataForDeviceCredential, type DeviceQuickLoginCredential } from './credential';
export { getCanonicalDeviceBinding, resolveCanonicalDeviceBinding, type CanonicalDeviceBindingResult } from './device';
export { disableBiometric, revokeAndDisableBiometric, wipeProtectedBiometricForUserSwitch } from './disable';
export {
  consumeLastQuickLoginEnableFailure,
  verifyAndEnableBiometric,
  withoutEnabling,
  type QuickLoginEnableFailure,
} from './enable';
export {
  clearDeclined,
  clearPendingBiometricBoundUsername,
  getBiometricEnabledState,
  hasDeviceCredential,
  isBiometricEnabled,
  isBiometricRebindRequired,
  stagePendingBiometricBoundUsername,
} from './items';
export { getBiometricTypeEnum, isBiometricAvailable } from './lock';
export { migrateProtectedBiometricCredentialIfNeeded, waitForPendingBiometricCredentialMigration } from './migration';
export { promptEnableBiometric, QUICK_LOGIN_ENABLE_PROMPT_SOURCE, QUICK_LOGIN_ENABLE_RETRY_ACTIONS } from './offer';
export { getProtectedQuickLoginCredentialResult, getProtectedRefreshToken } from './protected-read';
export { QuickLoginRedeemError, redeemDeviceQuickLoginCredential, type DeviceQuickLoginRedeemResult } from './redeem';
export { retryPendingQuickLoginCredentialRevoke, revokeOrQueueDeviceQuickLoginCredential } from './revoke';
export { storeRotatedDeviceQuickLoginCredential, syncProtectedBiometricRefreshToken } from './rotation';
