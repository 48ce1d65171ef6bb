/*
 * Checks the helpers behind the account forms as plain functions, mostly by tables of input and
 * expected result. Only the resend cooldown keeps state between calls, so its test passes the
 * clock in and resets that state itself.
 */
import {
  canResend,
  editCode,
  EMPTY_CODE,
  findFullwidth,
  isAccountPassword,
  isEmailAddress,
  markResendSent,
  maskEmail,
  resendRemainingMs,
  resetResendCooldown,
  validateUsername,
} from '.';

it.each([
  ['', 'USERNAME_REQUIRED'],
  ['abc', 'USERNAME_INVALID'],
  ['abcd', null],
  ['1'.repeat(20), null],
  ['a'.repeat(21), 'USERNAME_INVALID'],
  ['0abcd', 'USERNAME_INVALID'],
  ['ab_cd', 'USERNAME_INVALID'],
  [' abcd', 'USERNAME_INVALID'],
  ['abcd\n', 'USERNAME_INVALID'],
  ['ａbcd', 'USERNAME_INVALID'],
])('judges the user name %j', (name, fault) => expect(validateUsername(name)).toBe(fault));

// The bounds are 8 and 128: two characters and 126 dots pass, one more dot fails. U+2028 is a line
// terminator, which the dot of the pattern does not match.
it.each([
  ['abcdefg1', true],
  [' 密码 a 1 !', true],
  ['abcdef1', false],
  ['12345678', false],
  [`a1${'.'.repeat(126)}`, true],
  [`a1${'.'.repeat(127)}`, false],
  ['abcdefg1\u2028', false],
])('judges the new password %j', (password, isGood) => expect(isAccountPassword(password)).toBe(isGood));

// The check trims the text but the mask does not, so the blanks around the first address survive
// and one counts among the two characters shown.
it.each([
  [' a@b.c ', true, ' a***@b.c '],
  ['name@b..c', true, 'na***@b..c'],
  ['a@.c', false, 'a***@.c'],
  ['a@b.', false, 'a***@b.'],
  ['a@b@c.d', false, 'a***@b@c.d'],
  ['@b.c', false, '@b.c'],
])('judges and masks the address %j', (email, isGood, masked) => {
  expect([isEmailAddress(email), maskEmail(email)]).toEqual([isGood, masked]);
});

// The kinds come in a fixed order, not in that of the text: the digit stands first here, yet the
// letter is listed first.
it.each([
  ['１ａ@b.c', ['letter', 'digit']],
  ['a　@b。c＠', ['symbol', 'space']],
  ['名字@b.c', []],
])('finds the full-width characters of %j', (text, kinds) => {
  expect(findFullwidth(text)).toEqual({ hit: kinds.length > 0, kinds });
});

// Null means that the focus stays, as after the last digit, where no cell follows.
it.each([
  ['a digit', EMPTY_CODE, 0, '7', '7.....', 1],
  ['the last digit', EMPTY_CODE, 5, '7', '.....7', null],
  ['a letter', EMPTY_CODE, 2, 'x', '......', null],
  ['an emptied cell', [...'123456'], 2, '', '12.456', null],
  ['a pasted code', EMPTY_CODE, 0, '12 34-56', '123456', 5],
  ['more digits than there is room for', EMPTY_CODE, 4, '1234', '....12', 5],
])('puts %s into the cells', (_, cells, at, text, expected, next) => {
  const edited = editCode(cells, at, text);
  expect([edited.cells.map((cell) => cell || '.').join(''), edited.next]).toEqual([expected, next]);
});

it('makes each flow wait a minute for its next code, unless the clock is set back', () => {
  const sentAt = 1_000_000;
  // 60,000 − 59,001 leaves 999 ms; a flow that has sent nothing waits for nothing.
  expect([undefined, sentAt].map((at) => resendRemainingMs(at, sentAt + 59_001))).toEqual([0, 999]);
  expect([sentAt + 60_000, sentAt - 1].map((now) => resendRemainingMs(sentAt, now))).toEqual([0, 0]);
  markResendSent('register', sentAt);
  expect(['register', 'forgot-password'].map((flow) => canResend(flow, sentAt))).toEqual([false, true]);
  resetResendCooldown();
  expect(canResend('register', sentAt)).toBe(true);
});
