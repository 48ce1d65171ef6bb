import { request, requestItem } from './request';
import type { MemberApiResult } from './result';

/** Devices that one account may authorise. */
export const MEMBER_MAX_DEVICES = 3;

/** The service that issues this app's push tokens, by the backend's name for it. */
const PUSH_PROVIDER = 'expo';

export function logoutMember(token: string, deviceId: string, refreshToken?: string | null): Promise<MemberApiResult> {
  const body = { deviceId, ...(refreshToken && { refreshToken }) };
  return request('POST', '/api/v1/auth/logout', { token, body });
}

export function getDevices(token: string): Promise<MemberApiResult> {
  return request('GET', '/api/v1/account/devices', { token });
}

export function getAccountProfile(token: string): Promise<MemberApiResult> {
  return request('GET', '/api/v1/account/profile', { token });
}

export function removeDevice(token: string, authorizationId: string): Promise<MemberApiResult> {
  return requestItem('DELETE', '/api/v1/account/devices', authorizationId, token);
}

export function registerMemberPushToken(token: string, pushToken: string, platform: string): Promise<MemberApiResult> {
  const body = { provider: PUSH_PROVIDER, token: pushToken, platform };
  return request('POST', '/api/v1/auth/push-tokens', { token, body });
}

export function removeMemberPushToken(token: string): Promise<MemberApiResult> {
  return request('DELETE', '/api/v1/auth/push-tokens', { token });
}
