import { memberAccountTag } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';
import { failedResult, type MemberApiResult } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { ACCOUNT_CHANGED } from './codes';

/** Whose records these are. With null, a purchase still goes out but leaves no record. */
export type MemberTag = string | null;

export function tokenTag(token: string | null): MemberTag {
  return memberAccountTag(token);
}

export function memberTag(): Promise<MemberTag> {
  return tokenManager.getMemberToken().then(tokenTag, () => null);
}

/** Makes the call only as the member with this tag, also when his token is renewed half way. */
export async function guardedCall(
  tag: MemberTag,
  call: (token: string) => Promise<MemberApiResult>,
): Promise<MemberApiResult> {
  if ((await memberTag()) !== tag) return failedResult(ACCOUNT_CHANGED);
  return callWithMemberAuth(async (token) => (tokenTag(token) === tag ? call(token) : failedResult(ACCOUNT_CHANGED)));
}

export function isAccountChanged({ errorCode }: MemberApiResult): boolean {
  return errorCode === ACCOUNT_CHANGED;
}
