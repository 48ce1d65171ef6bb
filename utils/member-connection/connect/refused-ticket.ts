import { asFiniteNumber, asRecord, asText, type JsonRecord } from '@/utils/common/check';
import { fireMarker } from '@/utils/fire-marker';
import { noteMemberPendingBackoff, type MemberBackoffKind } from '@/utils/member-connection/backoff';
import { refusalOf } from './call';
import type { MemberConnectTarget } from './choose-node';
import { withMemberBoRetryHint, type MemberConnectError } from './error';
import { MEMBER_BACKEND_TEMPORARY_CODE, MEMBER_MATERIALIZATION_PENDING_CODE } from './refusals';
import type { TicketTries } from './retry';

function backoffKindOf(code: string, refusal: JsonRecord): MemberBackoffKind | null {
  if (code === MEMBER_MATERIALIZATION_PENDING_CODE) return 'pending';
  return code === MEMBER_BACKEND_TEMPORARY_CODE && refusal['reason'] === 'rate_limited' ? 'rate_limited' : null;
}

function nodeSourceOf(requested: number | null, chosen: number): string {
  if (requested === null) return 'picked_here';
  return requested === chosen ? 'caller_specified' : 'cooldown_repicked';
}

/** Holds back further connects where the refusal asks for it, and returns the error to fail with. */
export function refuseTicket(
  { nodeId: requested = null, intent }: MemberConnectTarget,
  chosen: number,
  { res, transientTries, concurrentRetried, stopped }: TicketTries,
  { userStart, now }: { userStart: boolean; now: number },
): MemberConnectError {
  const error = refusalOf(res, 'MEMBER_TICKET_FAILED', 'ISSUE_TICKET', intent);
  const body = asRecord(res.data) ?? {};
  const kind = backoffKindOf(error.errorCode, body);
  const wait = kind && noteMemberPendingBackoff({ nodeId: chosen, kind, intent, userStart, body, now });
  fireMarker('vpn324-member-ticket-failure', {
    intent,
    winner_node: chosen,
    node_source: nodeSourceOf(requested, chosen),
    requested_node: requested,
    outcome: error.errorCode,
    is_pending: error.errorCode === MEMBER_MATERIALIZATION_PENDING_CODE,
    retry_tries: transientTries,
    concurrent_retried: concurrentRetried,
    retry_stopped: stopped,
    http_status: res.httpStatus,
    retry_after: asFiniteNumber(body['retryAfterSeconds']),
    wait_ms: wait?.waitMs ?? null,
    wait_source: wait?.waitSource ?? null,
    backoff_kind: kind,
    fail_reason: asText(body['reason']),
  });
  return withMemberBoRetryHint(error, body);
}
