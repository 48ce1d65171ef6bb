import type { JsonRecord } from '@/utils/common/check';
import type { Reply } from '../exchange';

/** A refusal in the matter itself: it comes as HTTP 200, and only its code tells it from a success. */
export const declined = (msg: string, data: JsonRecord | null = null, code = 1): Reply => ({
  status: 200,
  body: { code, msg, data },
});

/** The plan does not allow it. Without a text of the service the app has its own for each reason. */
export const denied = (denyReason: string, snapshot: JsonRecord = {}, msg = ''): Reply => ({
  status: 403,
  body: { code: 1, msg, data: { denyReason, ...snapshot } },
});

export const failed = (status: number, errorCode: string, msg = '請求未被接受'): Reply => ({
  status,
  body: { code: status, msg, data: { errorCode } },
});

export const deviceLimit = (maxDevices: number, activeDevices: readonly object[]): Reply =>
  declined('裝置數已達上限', { maxDevices, activeDevices }, 2);

/** Each serves as a fault too: `faults.set(ROUTES.ticket, { ...REFUSALS.quotaExceeded, times: 1 })`. */
export const REFUSALS = {
  malformed: failed(422, 'VALIDATION_FAILED'),
  tokenInvalid: failed(401, 'TOKEN_INVALID'),
  sessionRevoked: failed(401, 'DEVICE_SESSION_REVOKED'),
  accountMissing: declined('帳號不存在', { errorCode: 'ACCOUNT_MISSING', reason: 'account_missing' }),
  accountSuspended: declined('帳號已被暫停', { errorCode: 'ACCOUNT_SUSPENDED' }),
  accountBanned: declined('帳號已被封禁', { errorCode: 'ACCOUNT_BANNED' }),
  quotaExceeded: declined('今日流量已用完', { errorCode: 'QUOTA_EXCEEDED', reason: 'quota_exceeded' }),
  connectionNotFound: declined('連接不存在'),

  quickLoginInvalid: failed(401, 'QUICK_LOGIN_INVALID', '快速登入已失效，請使用密碼登入'),
  quickLoginReplay: failed(401, 'QUICK_LOGIN_REPLAY', '快速登入憑證已被使用，請使用密碼登入'),

  currentPasswordIncorrect: failed(400, 'CURRENT_PASSWORD_INCORRECT'),
  newPasswordInvalid: failed(400, 'NEW_PASSWORD_INVALID'),
  newPasswordSame: failed(400, 'NEW_PASSWORD_SAME_AS_CURRENT'),
  passwordChangeNotAllowed: failed(403, 'PASSWORD_CHANGE_NOT_ALLOWED'),
  reloginRequired: failed(409, 'PASSWORD_CHANGE_RELOGIN_REQUIRED'),
  rateLimited: failed(429, 'RATE_LIMITED'),
  passwordChangeUnavailable: failed(503, 'PASSWORD_CHANGE_UNAVAILABLE'),
} satisfies Record<string, Reply>;
