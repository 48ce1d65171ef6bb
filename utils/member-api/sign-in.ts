import { TOKEN_REFRESH_TIMEOUT_MS } from '@/settings/backend';
import { readAppVersion } from '@/utils/backend/fetch';
import { getDeviceFingerprint } from '@/utils/credentials/device-identity';
import { request } from './request';
import type { MemberApiResult } from './result';

interface MemberRegistration {
  username: string;
  email: string;
  verificationCode: string;
  password: string;
}

interface MemberCredentials {
  username: string;
  password: string;
}

/** Which device and app a new session belongs to. */
async function describeDevice() {
  const appVersion = readAppVersion();
  return {
    deviceId: await getDeviceFingerprint(),
    platform: 'android',
    ...(appVersion !== 'unknown' && { appVersion }),
  };
}

/** Mails the code that a registration needs. */
export function requestEmailCode(email: string): Promise<MemberApiResult> {
  return request('POST', '/api/v1/auth/member-registration/email-verifications', { body: { email: email.trim() } });
}

export async function registerMember(member: MemberRegistration): Promise<MemberApiResult> {
  const { username, email, verificationCode, password } = member;
  const body = { username, email: email.trim(), verificationCode, password, ...(await describeDevice()) };
  return request('POST', '/api/v1/auth/member-registration', { body });
}

export async function loginMember({ username, password }: MemberCredentials): Promise<MemberApiResult> {
  return request('POST', '/api/v1/auth/login', { body: { username, password, ...(await describeDevice()) } });
}

export function refreshMember(refreshToken: string, deviceId: string): Promise<MemberApiResult> {
  const body = { refreshToken, deviceId };
  return request('POST', '/api/v1/auth/refresh', { body, timeoutMs: TOKEN_REFRESH_TIMEOUT_MS });
}

export function forgotPassword(email: string): Promise<MemberApiResult> {
  return request('POST', '/api/v1/auth/forgot-password', { body: { email: email.trim() } });
}

export function resetPassword(email: string, verificationCode: string, newPassword: string): Promise<MemberApiResult> {
  const body = { email: email.trim(), verificationCode, newPassword };
  return request('POST', '/api/v1/auth/reset-password', { body });
}
