import { asFiniteNumber, asRecord } from '@/utils/common/check';

/** The ticket versions that the app understands. */
export const MEMBER_TICKET_VERSION_MIN = 2;
export const MEMBER_TICKET_VERSION_MAX = 3;

type TicketVersionChoice = { ok: true; version: number } | { ok: false; errorCode: string };

const versionOf = (value: unknown) => asFiniteNumber(asRecord(value)?.['connectTicketVersion']);

export function memberTicketHeaders(version: number): Record<string, string> {
  return { 'X-Member-Ticket-Version': String(version) };
}

/** The version that the service's ticket configuration asks for. */
export function negotiateMemberTicketVersion(config: unknown): TicketVersionChoice {
  const version = versionOf(config);
  if (version === null) return { ok: false, errorCode: 'MEMBER_TICKET_VERSION_MISSING' };
  if (version < MEMBER_TICKET_VERSION_MIN || version > MEMBER_TICKET_VERSION_MAX) {
    return { ok: false, errorCode: 'MEMBER_TICKET_VERSION_UNSUPPORTED' };
  }
  return { ok: true, version };
}

export function resolveMemberNodesVersion(config: unknown): number {
  const choice = negotiateMemberTicketVersion(config);
  return choice.ok ? choice.version : MEMBER_TICKET_VERSION_MAX;
}

/** Null when the ticket is of the requested version, else the error code. */
export function assertMemberTicketVersion(requested: number, ticket: unknown): string | null {
  const version = versionOf(ticket);
  if (version !== null) return version === requested ? null : 'MEMBER_TICKET_VERSION_MISMATCH';
  // Only version 2 goes without naming itself; a later one shows in its list of profiles.
  const profiles = asRecord(ticket)?.['profiles'];
  const fits = requested === 2 || (Array.isArray(profiles) && profiles.length > 0);
  return fits ? null : 'MEMBER_TICKET_VERSION_MISMATCH';
}
