import { tokenManager } from '@/utils/credentials/token-manager';
import { logApp, logger } from '@/utils/logger';
import { showToast } from '@/utils/notices/toast';
import type { RequestClass } from './request-class';

/** Which renewals of the token one call has had; each kind of 401 gets one. */
export interface RenewalMarks {
  body?: boolean;
  http?: boolean;
  telemetry?: boolean;
}

/** One attempt of a call. */
export interface Call {
  method: string;
  /** Path and query, as the logs name it. */
  url: string;
  treatment: RequestClass;
  timeoutMs: number;
  silent: boolean;
  startedAt: number;
  marks: RenewalMarks;
  /** The access token that was sent; null on a public path. */
  token: string | null;
  /** Of the session that the call was made for. */
  sessionEpoch: number;
}

/** Grows with every sign-in and sign-out. */
export function currentSessionEpoch(): number {
  return tokenManager.getMutationEpoch('legacy') + tokenManager.getMutationEpoch('member');
}

/** Whether the backend's word on the call's token still says anything about the session. */
export function isOfThisSession(call: Call): boolean {
  return call.sessionEpoch === currentSessionEpoch();
}

export function toastUnlessSilent(call: Call, message: string): void {
  if (!call.silent) showToast(message, 'error');
}

export function logCall(call: Call, elapsedMs: number, outcome: { statusCode?: number; error?: string }, at = Date.now()): void {
  const { method, url } = call;
  const timestamp = new Date(at).toISOString();
  void logger.logApi({ timestamp, method, url, requestTime: elapsedMs, responseTime: elapsedMs, ...outcome });
}

export function logFailure(call: Call, elapsedMs: number, fields: Record<string, unknown>, kind = ''): void {
  logApp('error', `API 請求失敗${kind}`, { method: call.method, url: call.url, responseTime: elapsedMs, ...fields });
}
