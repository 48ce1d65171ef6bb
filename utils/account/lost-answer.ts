import { isAnswerLost, type MemberApiResult } from '@/utils/member-api';

/** What a registration or a reset of the password uses up: the service takes each of these once. */
interface Sent {
  username: string;
  email: string;
  code: string;
}

/**
 * What a refusal is about, when the service may have done the same work before. A registration's code is not among them:
 * it may as well be mistyped or too old, and the request for another one tells whether there is an account.
 */
const USED_UP = new Map<string | null, keyof Sent>([
  ['MEMBER_USERNAME_ALREADY_REGISTERED', 'username'],
  ['MEMBER_EMAIL_ALREADY_REGISTERED', 'email'],
  ['RESET_CODE_INVALID', 'code'],
]);

/** Whose answers got lost, the newest first. They count until the service answers a sign-in, which tells what is so. */
let unanswered: Sent[] = [];

/**
 * The earlier call, of a lost answer, that this refusal may come from, as the service has done its work. Null when the
 * result can be taken at its word; a call whose own answer is lost may never have arrived, and is best tried again.
 */
export function findUnanswered(sent: Sent, result: MemberApiResult): Sent | null {
  if (isAnswerLost(result)) unanswered = [sent, ...unanswered];
  const about = USED_UP.get(result.errorCode);
  return (about && unanswered.find((one) => one[about] === sent[about])) ?? null;
}

/** To be told how each sign-in ended. */
export function settleUnanswered({ ok, errorCode }: MemberApiResult): void {
  if (ok || errorCode === 'LOGIN_INVALID') unanswered = [];
}
