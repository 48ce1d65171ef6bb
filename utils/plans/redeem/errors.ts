/** Why the service refuses a code. */
const REFUSAL_TEXT = {
  INVALID: '序号不存在或输入有误，请确认后再试一次。',
  DISABLED: '此序号已被停用，请联系客服或改用其他序号。',
  NOT_STARTED: '此序号尚未开始，请于活动开始后再兑换。',
  EXPIRED: '此序号已过期，无法兑换。',
  EXHAUSTED: '此序号已被领完，请改用其他序号。',
  DEVICE_CAP: '此设备的免费流量领取额度已用尽，无法再兑换。',
  ACTIVE_EXISTS: '此设备已有使用中的权益，请待其用完后再兑换。',
  REDEEM_LIMIT: '此设备的兑换次数已达上限，无法再兑换。',
};

export const REDEEM_ERROR_TEXT = {
  ...REFUSAL_TEXT,
  NETWORK: '网络连接不稳，兑换失败，请稍后再试一次。',
  NEED_LOGIN: '请先登录会员账号后再兑换序号。',
  UNKNOWN: '兑换失败，请稍后再试一次。',
  /** The answer was lost, and the records do not show the code yet. */
  UNCONFIRMED: '兑换结果尚未确认，请稍后到兑换记录查看；如无此序号，可再次兑换。',
};

type RefusalCode = keyof typeof REFUSAL_TEXT;
export type RedeemErrorCode = keyof typeof REDEEM_ERROR_TEXT;

/** In both scripts. The first row that matches decides: several of them speak of a limit. */
const WORDINGS: readonly (readonly [RefusalCode, RegExp])[] = [
  ['ACTIVE_EXISTS', /使用中的(權益|权益)|待其用完|使用完畢後再|使用完毕后再|已有.*(權益|权益)/],
  ['REDEEM_LIMIT', /兌換次數|兑换次数|(次數|次数).*上限/],
  ['DEVICE_CAP', /(裝置|装置|設備|设备|本機|本机|發放|发放).*上限|領取上限|领取上限/],
  ['EXHAUSTED', /領完|领完|兌完|兑完|領取完|领取完|無剩餘|无剩余|已用罄|兌換上限|兑换上限/],
  ['EXPIRED', /過期|过期|已失效|逾期/],
  ['NOT_STARTED', /未開始|未开始|活動未|活动未/],
  ['DISABLED', /停用|禁用|已封鎖|已封锁|已停止/],
  ['INVALID', /不存在|無效|无效|輸入有誤|输入有误|格式/],
];

const isKeyOf = <Table extends object>(table: Table, key: PropertyKey): key is keyof Table => Object.hasOwn(table, key);

export function redeemErrorMessage(code: string): string {
  return REDEEM_ERROR_TEXT[isKeyOf(REDEEM_ERROR_TEXT, code) ? code : 'UNKNOWN'];
}

export function normalizeErrorCode(raw: unknown): RefusalCode | 'UNKNOWN' {
  const code = typeof raw === 'string' ? raw.trim().toUpperCase() : '';
  return isKeyOf(REFUSAL_TEXT, code) ? code : 'UNKNOWN';
}

/** The refusal that a message of the service words, for replies that name none. */
export function classifyBoMessage(message: string): RefusalCode | null {
  const words = message.replace(/\s/g, '');
  return WORDINGS.find(([, wording]) => wording.test(words))?.[0] ?? null;
}
