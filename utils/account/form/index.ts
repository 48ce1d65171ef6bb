export { CODE_LENGTH, editCode, EMPTY_CODE } from './code-cells';
export { EMAIL_INVALID_MESSAGE, isEmailAddress, maskEmail } from './email';
export { EMAIL_FULLWIDTH_RANGES, findFullwidth, FULLWIDTH_EMAIL_MARKER, FULLWIDTH_EMAIL_MESSAGE } from './fullwidth';
export { isAccountPassword, PASSWORD_RULE_MESSAGE } from './password';
export { readRememberedUsername, rememberUsername } from './remembered-username';
export {
  canResend,
  markResendSent,
  RESEND_COOLDOWN_MS,
  resendRemainingMs,
  resendRemainingMsFor,
  resetResendCooldown,
} from './resend-cooldown';
export {
  normalizeUsername,
  USERNAME_INVALID_MESSAGE,
  USERNAME_MAX_LENGTH,
  USERNAME_MIN_LENGTH,
  validateUsername,
} from './username';
