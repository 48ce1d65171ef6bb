/*
 * Feeds results to findUnanswered and checks when a later refusal is traced back to an earlier
 * call whose answer was lost. The table varies the first result; the last test follows one lost
 * call through a changed user name up to the sign-in that settles it. Both work on the list that
 * the module keeps between calls.
 */
import { failedResult } from '@/utils/member-api';
import { findUnanswered, settleUnanswered } from './lost-answer';

const refused = (errorCode: string) => ({ ...failedResult(errorCode, 409), code: 409 });
const NAME_TAKEN = refused('MEMBER_USERNAME_ALREADY_REGISTERED');
const EMAIL_TAKEN = refused('MEMBER_EMAIL_ALREADY_REGISTERED');
const CODE_INVALID = refused('MEMBER_EMAIL_VERIFICATION_INVALID');
const first = { username: 'anna', email: 'a@b.cc', code: '123456' };

// LOGIN_INVALID empties the module's list; otherwise a lost call would leak into the next case.
afterEach(() => settleUnanswered(refused('LOGIN_INVALID')));

it.each([
  ['a cut connection', failedResult('NETWORK_ERROR'), true],
  ['a time-out', failedResult('TIMEOUT'), true],
  ['the page of a gateway', failedResult('HTTP_504', 504), true],
  ['a torn reply', { ...failedResult('', 200), errorCode: null }, true],
  ['a call that never left', { ...failedResult('NETWORK_ERROR'), neverSent: true as const }, false],
  ['a refusal', refused('DEVICE_LIMIT_REACHED'), false],
  ['a box on the way', { ...failedResult('', 403), errorCode: null }, false],
])('after %s (%#)', (_, result, isOpen) => {
  expect(findUnanswered(first, result)).toBeNull();
  // This code is not among those that findUnanswered looks up, so even a lost first call gives
  // null.
  expect(findUnanswered(first, CODE_INVALID)).toBeNull();
  expect(findUnanswered(first, NAME_TAKEN)).toBe(isOpen ? first : null);
});

it('knows under which name the account is when the member tries another, until a sign-in is answered', () => {
  findUnanswered(first, failedResult('TIMEOUT'));
  const second = { ...first, username: 'berta', code: '654321' };
  // The names differ, berta against anna, so only the shared e-mail address leads back to the
  // first call.
  expect(findUnanswered(second, NAME_TAKEN)).toBeNull();
  expect(findUnanswered(second, EMAIL_TAKEN)).toBe(first);
  settleUnanswered(failedResult('TIMEOUT'));
  expect(findUnanswered(second, EMAIL_TAKEN)).toBe(first);
  settleUnanswered(refused('LOGIN_INVALID'));
  expect(findUnanswered(first, EMAIL_TAKEN)).toBeNull();
});
