import { asRecord, asText, type JsonRecord } from '@/utils/common/check';

/** What a denial says about the member's plan and the node that was asked for. */
export interface AclSnapshot {
  tierId?: number | null;
  tierLevel?: number | null;
  tierAllowedNodeIds?: unknown[] | null;
  tierAllowedProtocols?: unknown[] | null;
  canAccessVless?: boolean;
  nodeId?: number | null;
  nodeType?: string | null;
  nodeMinTier?: number | null;
  errorCode?: string;
}

interface Denial {
  denyReason: string | null;
  msg: string | null;
  snapshot: AclSnapshot;
}

const MESSAGES: Readonly<Record<string, string>> = {
  TIER_EXPIRED: '方案已到期，請續訂後再試',
  ACL_NODE_NOT_ALLOWED: '此節點不在你的方案內',
  ACL_VLESS_NOT_ALLOWED: '你的方案不支援此節點',
  ACL_PROTOCOL_NOT_ALLOWED: '此協議不在你的方案內',
  ACL_BRAND_MISMATCH: '節點品牌不符',
  MIN_TIER_NOT_MET: '方案等級不足，無法使用此節點',
  ANONYMOUS_NOT_ALLOWED: '此品牌不支援匿名試用，請使用正式帳號登入',
  QUOTA_EXCEEDED: '流量配額已用完',
  ACCOUNT_SUSPENDED: '帳號已被暫停或封禁',
  ACCOUNT_MISSING: '帳號不存在或已失效，請重新登入',
  NODE_UNAVAILABLE: '節點目前不可用，請選擇其他節點',
};

export function messageForDenyReason(reason: string | null | undefined): string {
  return (reason && Object.hasOwn(MESSAGES, reason) && MESSAGES[reason]) || '連線被拒，請聯絡客服';
}

/** The backend refused a request for a reason that the member should read. */
export class TicketDenyError extends Error {
  override readonly name = 'TicketDenyError';

  constructor(
    readonly httpStatus: number,
    readonly denyReason: string | null,
    readonly serverMsg: string | null,
    readonly aclSnapshot: AclSnapshot,
    readonly fromBizError = false,
  ) {
    super(serverMsg?.trim() || messageForDenyReason(denyReason));
  }
}

export function isTicketDenyError(error: unknown): error is TicketDenyError {
  return error instanceof TicketDenyError;
}

const isNumber = (value: unknown) => typeof value === 'number' || value === null;
const isList = (value: unknown) => Array.isArray(value) || value === null;

const SNAPSHOT_FIELDS: Record<keyof AclSnapshot, (value: unknown) => boolean> = {
  tierId: isNumber,
  tierLevel: isNumber,
  tierAllowedNodeIds: isList,
  tierAllowedProtocols: isList,
  canAccessVless: (value) => typeof value === 'boolean',
  nodeId: isNumber,
  nodeType: (value) => typeof value === 'string' || value === null,
  nodeMinTier: isNumber,
  errorCode: (value) => typeof value === 'string',
};

function readSnapshot(fields: JsonRecord): AclSnapshot {
  const fitting = Object.entries(SNAPSHOT_FIELDS).filter(([name, fits]) => fits(fields[name]));
  return Object.fromEntries(fitting.map(([name]) => [name, fields[name]]));
}

/** Reads the body of a refused request; null when it says nothing about the reason. */
export function parseDenyPayload(body: unknown): Denial | null {
  const envelope = asRecord(body);
  if (!envelope) return null;
  const fields = asRecord(envelope['data']) ?? envelope;
  const { denyReason } = fields;
  const denial: Denial = {
    denyReason: typeof denyReason === 'string' ? denyReason : null,
    msg: typeof envelope['msg'] === 'string' ? envelope['msg'] : null,
    snapshot: readSnapshot(fields),
  };
  const says = denial.denyReason !== null || asText(denial.msg) !== null || Object.keys(denial.snapshot).length > 0;
  return says ? denial : null;
}
