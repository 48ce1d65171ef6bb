import { asRecord, type JsonRecord } from '@/utils/common/check';
import type { MemberApiResult } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { MemberConnectError, type MemberConnectIntent, type MemberConnectStage } from './error';

/** Runs one member call with the stored token. Without one the member has to sign in. */
export async function callAsMember(call: (token: string) => Promise<MemberApiResult>): Promise<MemberApiResult> {
  const result = await callWithMemberAuth(call);
  if (result.errorCode === 'NO_MEMBER_TOKEN') throw new MemberConnectError('MEMBER_NOT_LOGGED_IN', 401);
  return result;
}

/** What a good reply brought; null when the call was refused or brought nothing. */
export function dataOf(result: MemberApiResult): JsonRecord | null {
  return result.ok ? asRecord(result.data) : null;
}

export function refusalOf(
  { errorCode, httpStatus, code }: MemberApiResult,
  fallbackCode: string,
  stage: MemberConnectStage,
  intent?: MemberConnectIntent,
): MemberConnectError {
  const error = new MemberConnectError(errorCode ?? fallbackCode, httpStatus, stage, intent);
  error.isServiceWord = code !== null;
  return error;
}
