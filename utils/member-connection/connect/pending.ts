import type { MemberConnectIntent } from './error';
import { MEMBER_MATERIALIZATION_PENDING_CODE } from './refusals';

export type MemberPendingUiState = { kind: 'none' } | { kind: 'syncing'; offerNodeSwitch: boolean };

/** Whether a failed connect of the member shows as "being prepared", and whether another node may help. */
export function resolveMemberPendingUiState(errorCode: string, intent: MemberConnectIntent): MemberPendingUiState {
  const isOwnConnect = intent === 'quick' || intent === 'manual';
  if (errorCode !== MEMBER_MATERIALIZATION_PENDING_CODE || !isOwnConnect) return { kind: 'none' };
  return { kind: 'syncing', offerNodeSwitch: intent === 'manual' };
}
