/*
 * Judges the three fields of a password change without sending anything and answers with a single
 * code. The order of the checks decides which fault is named when several apply. The confirmation
 * comes last, so a mismatch is reported only for an otherwise acceptable password.
 */
import { utf8Encode } from '@/utils/common/codec';

const NEW_PASSWORD_MIN_LENGTH = 8;
const NEW_PASSWORD_MAX_LENGTH = 64;
const NEW_PASSWORD_MAX_UTF8_BYTES = 72;

export type ChangePasswordValidationCode =
  | 'current_required'
  | 'new_required'
  | 'edge_whitespace'
  | 'contains_nul'
  | 'unpaired_surrogate'
  | 'too_short'
  | 'too_long'
  | 'too_many_bytes'
  | 'missing_upper'
  | 'missing_lower'
  | 'missing_digit'
  | 'confirm_mismatch';

const utf8ByteLength = (text: string) => utf8Encode(text).length;
/**
 * Proper pairs are removed first; without that, the halves of an ordinary emoji would match as
 * well.
 */
const hasUnpairedSurrogate = (text: string) => /[\ud800-\udfff]/.test(text.replace(/[\ud800-\udbff][\udc00-\udfff]/g, ''));

/** The first rule that the input breaks, or null. */
export function validateChangePasswordInput(input: {
  currentPassword: string;
  newPassword: string;
  confirmPassword: string;
}): ChangePasswordValidationCode | null {
  const { currentPassword, newPassword, confirmPassword } = input;
  if (!currentPassword) return 'current_required';
  if (!newPassword) return 'new_required';
  if (newPassword !== newPassword.trim()) return 'edge_whitespace';
  if (newPassword.includes('\0')) return 'contains_nul';
  if (hasUnpairedSurrogate(newPassword)) return 'unpaired_surrogate';
  if (newPassword.length < NEW_PASSWORD_MIN_LENGTH) return 'too_short';
  if (newPassword.length > NEW_PASSWORD_MAX_LENGTH) return 'too_long';
  // Characters outside ASCII take two to four bytes, so 25 Chinese characters, at 75 bytes, fail
  // here although 64 characters are allowed.
  if (utf8ByteLength(newPassword) > NEW_PASSWORD_MAX_UTF8_BYTES) return 'too_many_bytes';
  if (!/[A-Z]/.test(newPassword)) return 'missing_upper';
  if (!/[a-z]/.test(newPassword)) return 'missing_lower';
  if (!/[0-9]/.test(newPassword)) return 'missing_digit';
  return confirmPassword === newPassword ? null : 'confirm_mismatch';
}
