import { asFiniteNumber } from '@/utils/common/check';

/** How long before its end a ticket is renewed when the service does not say so usefully. */
export const MEMBER_TICKET_REFRESH_BEFORE_MS_DEFAULT = 120_000;
const ACCEPTED_MS = { least: 60_000, most: 600_000 };

export type MemberTicketMarginSource = 'server' | 'absent' | 'pathological';

export function classifyMemberTicketMarginSource(seconds: unknown): MemberTicketMarginSource {
  const value = asFiniteNumber(seconds);
  if (value === null) return 'absent';
  const ms = value * 1000;
  return ms >= ACCEPTED_MS.least && ms <= ACCEPTED_MS.most ? 'server' : 'pathological';
}

export function resolveMemberTicketRefreshBeforeMs(seconds: unknown): number {
  const isUsable = classifyMemberTicketMarginSource(seconds) === 'server';
  return isUsable ? Number(seconds) * 1000 : MEMBER_TICKET_REFRESH_BEFORE_MS_DEFAULT;
}
