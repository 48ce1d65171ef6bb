const KELO_NO_QUOTA_TOAST = '无可用流量，请购买套餐或输入序号';
const KELO_NO_QUOTA_TOAST_SUBSCRIBED = '无可用流量，请购买套餐';
const KELO_NO_QUOTA_HINT = '无可用流量 · 请购买套餐或输入序号';
const KELO_NO_QUOTA_HINT_SUBSCRIBED = '无可用流量 · 请购买套餐';
const KELO_NO_NODE_TOAST = '暂无可用节点，请购买套餐或输入序号';
const KELO_NO_NODE_TOAST_SUBSCRIBED = '暂无可用节点，请购买套餐';
const KELO_NO_NODE_HINT = '暂无可用节点 · 请购买套餐或输入序号';
const KELO_NO_NODE_HINT_SUBSCRIBED = '暂无可用节点 · 请购买套餐';
const KELO_SUB_EXPIRED_HINT = '套餐已到期 · 请续费';
const KELO_QUOTA_EXHAUSTED_HINT = '本期流量已用完';
const KELO_QUOTA_EXHAUSTED_SUB = '购买流量重置包可恢复当期流量';
export const KELO_NODE_LOAD_FAILED_TEXT = '节点加载失败，请检查网络后重试';
export const KELO_SUB_EXPIRED_TOAST = '套餐已到期，请续费后再连接';
export const KELO_QUOTA_EXHAUSTED_TOAST = `${KELO_QUOTA_EXHAUSTED_HINT}，${KELO_QUOTA_EXHAUSTED_SUB}`;

export interface KeloConnectGateInput {
  isMemberMode: boolean;
  isVpnConnected: boolean;
  freeTrafficLoaded: boolean;
  remainingMb: number | null;
  paidVpnAccess: boolean;
  quotaExhausted: boolean;
  subscriptionExpired: boolean;
  memberNodeCount: number;
  memberNodesLoading: boolean;
  /** A running plan leaves nothing to redeem, so the texts do not offer it. */
  redeemHidden: boolean;
  memberNodesLoadFailed: boolean;
}

export type KeloConnectGate =
  | { blocked: false; reason: null; toastText: null; hintText: null }
  | {
      blocked: true;
      reason: 'quota_exhausted' | 'no_quota' | 'nodes_load_failed' | 'no_nodes';
      toastText: string;
      hintText: string;
    };

const OPEN: KeloConnectGate = { blocked: false, reason: null, toastText: null, hintText: null };

const close = (
  reason: Extract<KeloConnectGate, { blocked: true }>['reason'],
  toastText: string,
  hintText: string,
): KeloConnectGate => ({ blocked: true, reason, toastText, hintText });

export const keloNoNodeToast = (subscribed: boolean): string =>
  subscribed ? KELO_NO_NODE_TOAST_SUBSCRIBED : KELO_NO_NODE_TOAST;

/** Whether a connect may start, and what to tell the member when not. */
export function deriveKeloConnectGate(input: KeloConnectGateInput): KeloConnectGate {
  const { redeemHidden } = input;
  if (input.isVpnConnected) return OPEN;
  if (input.quotaExhausted) return close('quota_exhausted', KELO_QUOTA_EXHAUSTED_TOAST, KELO_QUOTA_EXHAUSTED_HINT);
  if (!input.paidVpnAccess && input.freeTrafficLoaded && (input.remainingMb ?? 0) <= 0) {
    if (input.subscriptionExpired) return close('no_quota', KELO_SUB_EXPIRED_TOAST, KELO_SUB_EXPIRED_HINT);
    if (redeemHidden) return close('no_quota', KELO_NO_QUOTA_TOAST_SUBSCRIBED, KELO_NO_QUOTA_HINT_SUBSCRIBED);
    return close('no_quota', KELO_NO_QUOTA_TOAST, KELO_NO_QUOTA_HINT);
  }
  if (!input.isMemberMode || input.memberNodesLoading || input.memberNodeCount > 0) return OPEN;
  if (input.memberNodesLoadFailed) {
    return close('nodes_load_failed', KELO_NODE_LOAD_FAILED_TEXT, KELO_NODE_LOAD_FAILED_TEXT);
  }
  const hint = redeemHidden ? KELO_NO_NODE_HINT_SUBSCRIBED : KELO_NO_NODE_HINT;
  return close('no_nodes', keloNoNodeToast(redeemHidden), hint);
}
