import {
  buildMemberProfile,
  MemberConnectError,
  type BuiltMemberProfile,
} from '@/utils/member-connection/connect';
import { MEMBER_BUILD_TIMEOUT_MS, MemberStepTimeout, withStepTimeout } from '@/utils/member-connection/open';

/** A rebuild holds the tunnel, so unlike a connect it does not wait for the service for ever. */
export const buildInTime = (...order: Parameters<typeof buildMemberProfile>): Promise<BuiltMemberProfile> =>
  withStepTimeout(buildMemberProfile(...order), 'build', MEMBER_BUILD_TIMEOUT_MS);

/** Names a failed rebuild: by the step that ran out of time, by the service's word, or else by the road. */
export function failureCode(error: unknown, timeoutPrefix: string, otherwise: string): string {
  if (error instanceof MemberStepTimeout) return timeoutPrefix + error.step;
  return error instanceof MemberConnectError ? error.errorCode : otherwise;
}

export const timedOutStep = (error: unknown) => (error instanceof MemberStepTimeout ? error.step : null);
