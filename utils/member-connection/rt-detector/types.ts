import type { Clock } from '@/utils/common/clock';

/**
 * "a": a connection is denied its entitlement. "b": the remote end resets a handshake.
 * "b-unknown": a handshake fails in another unusual way. "c": a test of the main group finds a leg unavailable.
 */
export type MemberRtCause = 'a' | 'b' | 'b-unknown' | 'c';

export type MemberRtNet = 'wifi' | 'ethernet' | 'cellular' | 'none' | 'unknown' | 'other';
export type MemberRtGiveUpPage = 'line-unavailable' | 'no-entitlement';
export type MemberRtClearReason = 'auto-release' | 'user-reconnect' | 'disconnect' | 'node-switch' | 'renewed';

/** "schedule-fetch", "cancel" and "apply-ticket" are notices: they ask for nothing. */
export type MemberRtAction =
  | { action: 'schedule-fetch'; due: number }
  /** To be answered exactly once through `onFetchResult`, also when no fetch is possible. */
  | { action: 'fetch'; id: number; cause: MemberRtCause; late?: number; fgCatchUp?: true }
  | { action: 'cancel' }
  | { action: 'apply-ticket'; id: number }
  | { action: 'light-red'; reason: 'same-ticket' | 'fetch-failed' }
  | { action: 'clear-red'; reason: MemberRtClearReason }
  | { action: 'giveup'; page: MemberRtGiveUpPage };

type Success = 'new' | 'switched';
type NotFetched = 'busy' | 'cancelled' | 'throttled';
type Transient = 'retry-later' | 'network' | 'timeout' | '5xx' | 'unavailable' | 'other';
type Terminal = 'not-found' | 'no-entitlement' | 'forbidden';

export interface MemberRtFetchResult extends MemberRtNode {
  id?: number;
  result: Success | 'same' | NotFetched | Transient | Terminal;
  host?: 'builtin' | 'dynamic';
  /** How long the fetch took. */
  ms?: number;
  code?: string | null;
  http?: number;
  /** With "throttled": no fetch before this time. */
  until?: number;
  /** With "retry-later", in seconds. */
  retryAfter?: number;
}

/** What is left out stays as the detector knows it. */
export interface MemberRtNode {
  nodeId?: number | null;
  legs?: number;
}

export type MemberRtEvent = 'connected' | 'user-stop' | 'disconnected' | 'node-switch' | 'mode-switch' | 'apply-failed';

export interface MemberRtEventData extends MemberRtNode {
  /** With "apply-failed": the fetch whose ticket did not reach the engine, and the error's code. */
  id?: number;
  why?: string;
}

export type MemberRtFields = Record<string, string | number | null | undefined>;
export type MemberRtMarker = { stage: string } & MemberRtFields;

export interface MemberRtDetectorOptions {
  /** A phone's timers stand still in the background: with "mobile" the overdue ones run on the return. */
  platform?: 'mobile';
  clock: Clock;
  /** From 0 to 1. */
  random(): number;
  /** Whether the owner runs something that a fetch must not overlap. */
  isBusy(): boolean;
  /** Whether the tunnel was closed for good after its last open. */
  isTeardown?(): boolean;
  /** Whether a denial waits for the answer to its first fetch. */
  onAwaitingChange?(isAwaiting: boolean): void;
  emit(marker: MemberRtMarker): void;
  act(action: MemberRtAction): void;
  /** Hits of the other causes only leave a marker. */
  actCauses?: readonly MemberRtCause[];
  /** The server's address for an outbound's tag, for the markers. */
  resolveSrv?(out: string): string | null | undefined;
  legs?: number;
}
