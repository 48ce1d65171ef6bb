/*
 * Keeps the member accounts in memory and answers the calls that register, sign in, reset a
 * password and show the profile. Mailed codes pass through the mailbox under a purpose, so
 * registering and resetting each take two calls: one that sends the code and one that redeems it.
 * Once an account is found or made, the devices take over and issue the tokens. Other code can add
 * or look up accounts directly, without the checks that the routes make.
 */
import { asText, asTrimmedText } from '@/utils/common/check';
import type { Account, Devices } from './devices';
import { refusal, success, tooManyRequests, type Routes } from './exchange';
import type { Mailbox, MailPurpose } from './mailbox';
import { hashPassword, isPassword } from './passwords';

/**
 * Allows 4 to 20 characters, as the first is matched apart from the 3 to 19 that follow. A leading
 * zero fails, so "1abc" passes while "0abc" and "abc" do not.
 */
const USERNAME = /^[A-Za-z1-9][A-Za-z0-9]{3,19}$/;
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

/**
 * Only ASCII letters and digits meet the two content rules, though other characters may stand
 * beside them: "abcdefg1" passes, "abcdefgh" lacks a digit.
 */
const isGoodPassword = (text: string) =>
  text.length >= 8 && text.length <= 128 && /[A-Za-z]/.test(text) && /\d/.test(text);

interface NewAccount {
  username: string;
  email: string;
  password: string;
  tierName?: string;
}

/** Registration, sign-in and forgotten passwords. */
export function createAccounts(devices: Devices, mailbox: Mailbox) {
  const accounts: Account[] = [];

  // Both lookups ignore case, so "Anna" and "anna" can't register as two members. The stored
  // spelling stays as it was given.
  const byEmail = (email: string) => accounts.find((one) => one.email.toLowerCase() === email.toLowerCase());
  const byUsername = (name: string) => accounts.find((one) => one.username.toLowerCase() === name.toLowerCase());

  function add({ password, tierName = '标准会员', ...names }: NewAccount): Account {
    // Ids count up from 7001, the second account getting 7002. They stay unique because no account
    // ever leaves the array. The password is taken out of the fields before the rest is spread, so
    // only its hash is stored.
    const account = { id: 7001 + accounts.length, tierName, passwordHash: hashPassword(password), ...names };
    accounts.push(account);
    return account;
  }

  /** Mails a code, unless the address had one a moment ago. */
  function sendCode(purpose: MailPurpose, email: string) {
    const waitMs = mailbox.waitMs(purpose, email);
    if (waitMs > 0) return tooManyRequests(waitMs);
    mailbox.send(purpose, email);
    return success(null);
  }

  const routes: Routes = {
    'POST /api/v1/auth/member-registration/email-verifications': ({ body }) => {
      const email = asTrimmedText(body['email']);
      if (!email || !EMAIL.test(email)) return refusal('MEMBER_AUTH_INVALID_INPUT');
      if (byEmail(email)) return refusal('MEMBER_EMAIL_ALREADY_REGISTERED');
      return sendCode('register', email);
    },

    'POST /api/v1/auth/member-registration': (request) => {
      const { body } = request;
      const [username, email] = [asText(body['username']), asTrimmedText(body['email'])];
      const password = asText(body['password']);
      if (!username) return refusal('USERNAME_REQUIRED');
      if (!USERNAME.test(username)) return refusal('USERNAME_INVALID');
      if (!email || !password || !isGoodPassword(password) || !asText(body['deviceId'])) {
        return refusal('MEMBER_AUTH_INVALID_INPUT');
      }
      if (byUsername(username)) return refusal('MEMBER_USERNAME_ALREADY_REGISTERED');
      if (byEmail(email)) return refusal('MEMBER_EMAIL_ALREADY_REGISTERED');
      // Redeeming comes after all the other checks, so a request that fails on a taken name or a
      // weak password never touches the code.
      if (!mailbox.redeem('register', email, body['verificationCode'])) {
        return refusal('MEMBER_EMAIL_VERIFICATION_INVALID');
      }
      return devices.signIn(add({ username, email, password }), request);
    },

    'POST /api/v1/auth/login': (request) => {
      const account = byUsername(asText(request.body['username']) ?? '');
      const password = asText(request.body['password']) ?? '';
      // An unknown name and a wrong password get the same refusal.
      if (!account || !isPassword(password, account.passwordHash)) return refusal('LOGIN_INVALID');
      return devices.signIn(account, request);
    },

    // The answer never tells whether the address has an account.
    'POST /api/v1/auth/forgot-password': ({ body }) => {
      const email = asTrimmedText(body['email']);
      if (!email || !EMAIL.test(email)) return refusal('MEMBER_AUTH_INVALID_INPUT');
      return byEmail(email) ? sendCode('reset-password', email) : success(null);
    },

    'POST /api/v1/auth/reset-password': ({ body }) => {
      const [email, password] = [asTrimmedText(body['email']), asText(body['newPassword'])];
      if (!email || !password || !isGoodPassword(password)) return refusal('VALIDATION_FAILED');
      const account = byEmail(email);
      // Without an account the mailbox is not asked at all, and the refusal is the same as for a
      // wrong code.
      if (!account || !mailbox.redeem('reset-password', email, body['verificationCode'])) {
        return refusal('RESET_CODE_INVALID');
      }
      account.passwordHash = hashPassword(password);
      // Tokens issued under the old password must stop working. The devices stay active and keep
      // their places, but have to sign in again.
      devices.endSessions(account);
      return success(null);
    },

    'GET /api/v1/account/profile': devices.member((_, { account }) =>
      success({ username: account.username, email: account.email, tierName: account.tierName }),
    ),
  };

  /** The account of a user that exists. */
  function named(username: string): Account {
    const account = byUsername(username);
    if (!account) throw new Error(`no account is named ${username}`);
    return account;
  }

  return { routes, add, named };
}
