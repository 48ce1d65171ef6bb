import { asFiniteNumber, asRecord } from '@/utils/common/check';

/** What a connect is for. */
export type MemberConnectIntent = 'quick' | 'manual' | 'refresh' | 'diagnostic' | 'mode_switch';

export type MemberConnectStage =
  'LOCAL_GATE' | 'TICKET_CONFIG' | 'NODES' | 'ISSUE_TICKET' | 'CATALOGUE_TICKET_CONFIG' | 'CATALOGUE_NODES';

/** Why a member cannot be connected: the service's own word where it gave one. */
export class MemberConnectError extends Error {
  override readonly name = 'MemberConnectError';
  /** What the service proposes to do. */
  boAction?: string;
  retryAfterSeconds?: number;
  /** The service itself answered. A bare status may come from anything on the way there. */
  isServiceWord = false;

  constructor(
    readonly errorCode: string,
    /** 0 where no reply is concerned. */
    readonly httpStatus: number,
    readonly stage?: MemberConnectStage,
    readonly intent?: MemberConnectIntent,
  ) {
    super(stage ? `${stage}:${errorCode}` : errorCode);
  }
}

/** Copies what a refusal says of a next try into the error. */
export function withMemberBoRetryHint(error: MemberConnectError, refusal: unknown): MemberConnectError {
  const { action, retryAfterSeconds } = asRecord(refusal) ?? {};
  if (typeof action === 'string') error.boAction = action;
  const seconds = asFiniteNumber(retryAfterSeconds);
  if (seconds !== null) error.retryAfterSeconds = seconds;
  return error;
}
