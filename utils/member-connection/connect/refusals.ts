import { CONCURRENT_CONNECTION_LIMIT, CONCURRENT_LIMIT_TOAST } from '@/utils/member-api';

interface Refusal {
  /** What the member reads when he cannot connect or switch; without it, that this has failed. */
  text?: string;
  /** It passes by itself: the same ticket is asked for again "soon", or by a "later" connect. */
  passes?: 'soon' | 'later';
  /** Another connect does not help, so no lost connection is brought back after it. Names that in logs. */
  endsRecovery?: string;
}

export const APP_VERSION_TOO_OLD_TOAST = '当前版本过旧，暂时无法连接。请更新到最新版后再试——换服务器不会有帮助。';

/** The service still prepares the node for this member. */
export const MEMBER_MATERIALIZATION_PENDING_CODE = 'MEMBER_V3_MATERIALIZATION_PENDING';

/** The service is busy. */
export const MEMBER_BACKEND_TEMPORARY_CODE = 'BACKEND_TEMPORARY_FAILURE';

/** What each refusal of a ticket means. One without a row stands until the member or the service changes something. */
export const REFUSALS: Readonly<Partial<Record<string, Refusal>>> = {
  APP_VERSION_TOO_OLD: { text: APP_VERSION_TOO_OLD_TOAST, endsRecovery: 'version_too_old' },
  [CONCURRENT_CONNECTION_LIMIT]: { text: CONCURRENT_LIMIT_TOAST, endsRecovery: 'concurrent_limit' },
  [MEMBER_MATERIALIZATION_PENDING_CODE]: { passes: 'later' },
  [MEMBER_BACKEND_TEMPORARY_CODE]: { passes: 'later' },
  // The service brings a change of plan to its nodes.
  MEMBER_NATIVE_POLICY_STALE: { passes: 'soon' },
  MEMBER_NATIVE_POLICY_LEASE_EXPIRED: { passes: 'soon' },
  TIER_POLICY_CHANGE_IN_PROGRESS: { passes: 'soon' },
};
