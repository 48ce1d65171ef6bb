import type { LogLevel } from '@/utils/logger';
import { createStore } from '@/utils/screen';
import { AREA, markerFor, skipMarker } from './markers';
import { type Announcement, type AnnouncementParseResult, thrownFail } from './reply';
import { createSeenRecord, type Env, type SeenStorage } from './seen';
import {
  type AnnouncementEvent,
  initialState,
  type OpenOutcome,
  openOutcome,
  reduce,
  type RequestToken,
  tokenOf,
} from './state';

export type RefreshTrigger = 'focus' | 'foreground' | 'account' | 'network' | 'poll';

interface Opening {
  outcome: OpenOutcome;
  /** Null unless the outcome is "show". */
  announcement: Announcement | null;
}

interface Dependencies {
  fetch(): Promise<AnnouncementParseResult>;
  now(): number;
  log(level: LogLevel, message: string, data?: object): void;
  storage: SeenStorage;
  env: Env;
}

/** Holds the current announcement and decides when to ask for it: one request at a time, taps apart. */
export function createAnnouncementController({ fetch, now, log, storage, env }: Dependencies) {
  const store = createStore({ state: initialState(null) });
  const getState = () => store.get().state;
  const seen = createSeenRecord(storage, env);
  /** The numbers of this account's requests that are under way. */
  const inFlight = new Set<number>();
  let followUp: RefreshTrigger | null = null;
  let isActive = false;
  let account: string | null | undefined;

  /** False when the event was dropped. */
  function apply(event: AnnouncementEvent): boolean {
    const before = getState();
    const state = reduce(before, event);
    store.set({ state });
    return state !== before;
  }

  const seenLoaded = seen.read().then((id) => {
    if (id !== null && getState().seenId === null) apply({ type: 'markSeen', id });
  });

  async function complete(token: RequestToken, trigger: string): Promise<void> {
    const requestStartMono = now();
    // Or the badge would flash for an announcement that has been read.
    await seenLoaded;
    const parsed = await fetch().catch(thrownFail);
    const about = { trigger, gen: token.gen };
    log(parsed.kind === 'fail' ? 'warn' : 'info', markerFor(parsed), about);
    // The numbers begin anew with each account.
    if (token.epoch === getState().epoch) inFlight.delete(token.gen);
    const isApplied = apply({ type: 'fetchResult', token, parsed, requestStartMono, nowMono: now() });
    if (!isApplied) log('info', skipMarker('stale-gen'), about);
    startFollowUp();
  }

  function startRequest(trigger: string) {
    apply({ type: 'fetchStart' });
    const token = tokenOf(getState());
    inFlight.add(token.gen);
    return { token, ended: complete(token, trigger) };
  }

  function startFollowUp(): void {
    if (followUp === null || inFlight.size > 0) return;
    const trigger = followUp;
    followUp = null;
    if (isActive) startRequest(`${trigger}-coalesced`);
  }

  function answerTo(token: RequestToken): Promise<Opening> {
    return new Promise((resolve) => {
      const stop = store.subscribe(() => {
        const state = getState();
        const outcome = openOutcome(state, token);
        if (outcome === 'pending') return;
        stop();
        resolve({ outcome, announcement: outcome === 'show' ? state.announcement : null });
      });
    });
  }

  return {
    getState,
    getResetCount: (): number => getState().epoch,
    subscribe: store.subscribe,
    tick: (): void => void apply({ type: 'tick', nowMono: now() }),
    logSkip: (reason: string): void => log('info', skipMarker(reason)),

    /** Null when a request is under way; one more follows it then, except for a poll. */
    async refresh(trigger: RefreshTrigger): Promise<RequestToken | null> {
      if (inFlight.size > 0) {
        if (trigger !== 'poll') followUp = trigger;
        return null;
      }
      const { token, ended } = startRequest(trigger);
      await ended;
      return token;
    },

    setActive(flag: boolean): void {
      isActive = flag;
      if (!flag) followUp = null;
    },

    /** Always asks afresh, so that nobody reads what has been withdrawn. */
    async open(): Promise<Opening> {
      const opening = await answerTo(startRequest('click').token);
      log('info', `${AREA} open outcome=${opening.outcome}`);
      return opening;
    },

    markSeen(id: number): void {
      apply({ type: 'markSeen', id });
      log('info', `${AREA} seen id=${id}`);
      seen.write(id);
    },

    /** True when the account is another than before; all that was held or asked for the old one is dropped. */
    bindAccount(tag: string | null): boolean {
      const hasChanged = account !== undefined && account !== tag;
      account = tag;
      if (!hasChanged) return false;
      inFlight.clear();
      followUp = null;
      apply({ type: 'reset' });
      return true;
    },
  };
}

export type AnnouncementController = ReturnType<typeof createAnnouncementController>;
