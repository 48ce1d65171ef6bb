import { asRecord, errorMessage } from '@/utils/common/check';

const DATA_PLANE_WORDS = ['資料通道驗證失敗', '無法透過 VPN 連線', '外部域名與 raw IP'];

/** Whether the backend refused a connect because the account no longer exists. */
export function isAccountMissingError(error: unknown): boolean {
  const { data, message } = asRecord(error) ?? {};
  const { reason, errorCode } = asRecord(data) ?? {};
  if (reason === 'account_missing' || errorCode === 'ACCOUNT_MISSING') return true;
  return typeof message === 'string' && message.includes('帳號不存在');
}

/** Whether a tunnel to a row came up and carried no traffic. */
export function isVpnDataPlaneFailure(error: unknown): boolean {
  const message = errorMessage(error);
  return DATA_PLANE_WORDS.some((words) => message.includes(words));
}
