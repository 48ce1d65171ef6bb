export {
  CHANGE_PASSWORD_MIN_TOKEN_REMAINING_MS,
  isChangePasswordInFlight,
  runChangePassword,
  type ChangePasswordEnvironment,
} from './change';
export type { ChangePasswordOutcome } from './outcome';
export { recoverViaQuickLogin, type QuickLoginRecoveryEnvironment } from './recovery';
export { validateChangePasswordInput, type ChangePasswordValidationCode } from './rules';
