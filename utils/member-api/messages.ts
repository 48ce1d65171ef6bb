import type { MemberApiResult } from './result';

/** The account has as many connections as it may have. */
export const CONCURRENT_CONNECTION_LIMIT = 'CONCURRENT_CONNECTION_LIMIT';
export const CONCURRENT_LIMIT_TOAST = '同时在线的设备已达上限，请先断开其他设备后再连接';
export const TIMEOUT_CODE_SENT_MESSAGE = '网络较慢，验证码可能已发送，请先查收邮箱';

export const MEMBER_ERROR_MESSAGES: Readonly<Record<string, string>> = {
  MEMBER_EMAIL_ALREADY_REGISTERED: '此邮箱已注册，请直接登录',
  MEMBER_USERNAME_ALREADY_REGISTERED: '用户名已被使用',
  USERNAME_REQUIRED: '请输入用户名',
  USERNAME_INVALID: '用户名需为 4–20 位，仅可使用英文字母和数字，且首位不能为 0',
  MEMBER_EMAIL_VERIFICATION_INVALID: '验证码无效或已过期，请重新获取',
  MEMBER_REGISTRATION_UNAVAILABLE: '暂时无法发送验证码，请稍后再试',
  MEMBER_EMAIL_DELIVERY_FAILED: '暂时无法发送验证码，请稍后再试',
  DEVICE_LIMIT_REACHED: '已达装置上限',
  MEMBER_AUTH_INVALID_INPUT: '请求无效，请稍后再试',
  NETWORK_ERROR: '网络异常，请稍后再试',
  TIMEOUT: '网络较慢，请稍后再试',
  LOGIN_INVALID: '账号或密码错误，请重新输入',
};

const STATUS_MESSAGES: Readonly<Record<number, string>> = {
  401: '账号或密码错误，请重新输入',
  404: '注册暂未开放',
  429: '操作过于频繁，请稍后再试',
};

/** What to show for a failed call. */
export function memberErrorMessage(errorCode: string | null, httpStatus: number): string {
  const known = errorCode !== null && Object.hasOwn(MEMBER_ERROR_MESSAGES, errorCode);
  return (known ? MEMBER_ERROR_MESSAGES[errorCode] : STATUS_MESSAGES[httpStatus]) ?? '操作失败，请稍后再试';
}

/** A call that timed out may still have done its work, such as sending a code. */
export function mayHaveReachedServer(result: Pick<MemberApiResult, 'errorCode'>): boolean {
  return result.errorCode !== 'NETWORK_ERROR';
}
