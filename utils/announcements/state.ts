import type { Announcement, AnnouncementParseResult } from './reply';

/** Times that end in "Mono" are readings of the controller's clock, which need not agree with the service's. */
export interface AnnouncementState {
  status: 'unknown' | 'present' | 'absent';
  announcement: Announcement | null;
  deadlineMono: number | null;
  seenId: number | null;
  /** Grows with each change of account. */
  epoch: number;
  /** Numbers of this epoch's requests: the last one begun, and the last one whose result was applied. */
  gen: number;
  appliedGen: number;
  lastOutcome: AnnouncementParseResult['kind'] | null;
}

export type RequestToken = Pick<AnnouncementState, 'epoch' | 'gen'>;

interface FetchResult {
  type: 'fetchResult';
  token: RequestToken;
  parsed: AnnouncementParseResult;
  requestStartMono: number;
  nowMono: number;
}

export type AnnouncementEvent =
  | { type: 'fetchStart' }
  | { type: 'reset' }
  | { type: 'markSeen'; id: number }
  | { type: 'tick'; nowMono: number }
  | FetchResult;

export type OpenOutcome = 'stale' | 'pending' | 'error' | 'absent' | 'show';

const NONE = { status: 'absent', announcement: null, deadlineMono: null } as const;

export function initialState(seenId: number | null): AnnouncementState {
  return { ...NONE, status: 'unknown', seenId, epoch: 0, gen: 0, appliedGen: 0, lastOutcome: null };
}

const hasExpired = ({ deadlineMono }: AnnouncementState, nowMono: number) =>
  deadlineMono !== null && nowMono >= deadlineMono;

function heldAfter({ parsed, requestStartMono }: FetchResult): Partial<AnnouncementState> {
  if (parsed.kind === 'fail') return {};
  if (parsed.kind === 'absent') return NONE;
  const { announcement, serverTime } = parsed;
  // Only the time that is left is taken from the service, so a phone's wrong clock does not matter.
  const leftMs = announcement.expiresAt === null ? null : Date.parse(announcement.expiresAt) - Date.parse(serverTime);
  return { status: 'present', announcement, deadlineMono: leftMs === null ? null : requestStartMono + leftMs };
}

function applyResult(state: AnnouncementState, result: FetchResult): AnnouncementState {
  const { token, parsed, nowMono } = result;
  if (token.epoch !== state.epoch || token.gen <= state.appliedGen) return state;
  const next = { ...state, ...heldAfter(result), appliedGen: token.gen, lastOutcome: parsed.kind };
  return hasExpired(next, nowMono) ? { ...next, ...NONE, lastOutcome: 'absent' } : next;
}

/** Returns the very same state for an event that it drops. */
export function reduce(state: AnnouncementState, event: AnnouncementEvent): AnnouncementState {
  switch (event.type) {
    case 'fetchStart':
      return { ...state, gen: state.gen + 1 };
    case 'reset':
      return { ...initialState(state.seenId), epoch: state.epoch + 1 };
    case 'markSeen':
      return { ...state, seenId: event.id };
    case 'tick':
      return hasExpired(state, event.nowMono) ? { ...state, ...NONE } : state;
    case 'fetchResult':
      return applyResult(state, event);
  }
}

export const tokenOf = ({ epoch, gen }: AnnouncementState): RequestToken => ({ epoch, gen });

export const entryVisible = ({ status }: AnnouncementState): boolean => status === 'present';

export const showNewBadge = ({ announcement, seenId }: AnnouncementState): boolean =>
  announcement !== null && announcement.id !== seenId;

/** What a tap comes to. Any result that is no older than its own request answers it. */
export function openOutcome(state: AnnouncementState, token: RequestToken): OpenOutcome {
  if (token.epoch !== state.epoch) return 'stale';
  if (state.appliedGen < token.gen || state.lastOutcome === null) return 'pending';
  if (state.lastOutcome === 'fail') return 'error';
  return entryVisible(state) ? 'show' : 'absent';
}
