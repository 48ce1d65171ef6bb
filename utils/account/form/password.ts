export const PASSWORD_RULE_MESSAGE = '密码至少 8 位，并需包含英文和数字';

/** The dot leaves line breaks out; everything else on one line is allowed. */
const PASSWORD = /^(?=.*[A-Za-z])(?=.*[0-9]).{8,128}$/;

/** For new passwords. An old one only has to be the right one. */
export function isAccountPassword(password: string): boolean {
  return PASSWORD.test(password);
}
