import type { MemberRtCause } from './types';

export const MEMBER_RT_WINDOW_S = 10;
export const MEMBER_RT_MIN_CONNS = 2;
/** One connection that stays denied for so long is a hit by itself. */
export const MEMBER_RT_A_SUSTAINED_S = 60;
export const MEMBER_RT_C_ROUND_S = 5;

export const MEMBER_RT_B_CLUE_SUSTAIN_S = 60;
export const MEMBER_RT_B_CLUE_WINDOW_S = 60;
export const MEMBER_RT_B_CLUE_MIN_CONNS = 20;
export const MEMBER_RT_B_CLUE_GAP_S = 20;

/** Counts the lines of one cause. Uptimes never fall: a restart of the engine clears every window. */
interface Window {
  /** True for a hit. */
  add(uptime: number, key: string, legs: number): boolean;
  /** Distinct connections, or legs. */
  count(): number;
  clear(): void;
}

/** The connections named within so many seconds. */
function createRecentKeys(widthS: number) {
  /** Oldest first. */
  const lastSeen = new Map<string, number>();
  let movedTo = -1;

  return {
    moveTo(uptime: number): void {
      if (uptime === movedTo) return;
      movedTo = uptime;
      for (const [key, seen] of lastSeen) {
        if (uptime - seen <= widthS) return;
        lastSeen.delete(key);
      }
    },
    add(key: string): void {
      lastSeen.delete(key);
      lastSeen.set(key, movedTo);
    },
    count: (): number => lastSeen.size,
    clear: (): void => lastSeen.clear(),
  };
}

function createHandshakeWindow(): Window {
  const recent = createRecentKeys(MEMBER_RT_WINDOW_S);
  return {
    ...recent,
    add(uptime, key) {
      recent.moveTo(uptime);
      recent.add(key);
      return recent.count() >= MEMBER_RT_MIN_CONNS;
    },
  };
}

function createDenialWindow(): Window {
  const recent = createRecentKeys(MEMBER_RT_WINDOW_S);
  const firstDeniedAt = new Map<string, number>();
  return {
    ...recent,
    add(uptime, key) {
      recent.moveTo(uptime);
      if (recent.count() === 0) firstDeniedAt.clear();
      recent.add(key);
      const first = firstDeniedAt.get(key) ?? uptime;
      firstDeniedAt.set(key, first);
      return recent.count() >= MEMBER_RT_MIN_CONNS || uptime - first >= MEMBER_RT_A_SUSTAINED_S;
    },
  };
}

/** One pass of the engine's test over the legs. It is a hit when all but one have failed, and at least two. */
function createProbePass(): Window {
  const failed = new Set<string>();
  let start = 0;
  return {
    add(uptime, tag, legs) {
      if (uptime - start > MEMBER_RT_C_ROUND_S) failed.clear();
      if (failed.size === 0) start = uptime;
      return failed.add(tag).size >= Math.max(2, legs - 1);
    },
    count: () => failed.size,
    clear: () => failed.clear(),
  };
}

/** Resets that go on for a minute and strike many connections: some nodes turn a ticket away without a word. */
function createResetRun() {
  const recent = createRecentKeys(MEMBER_RT_B_CLUE_WINDOW_S);
  let start = 0;
  let lastAt = 0;
  return {
    /** True for a clue. */
    add(uptime: number, key: string): boolean {
      if (uptime - lastAt > MEMBER_RT_B_CLUE_GAP_S) recent.clear();
      if (recent.count() === 0) start = uptime;
      lastAt = uptime;
      recent.moveTo(uptime);
      recent.add(key);
      return uptime - start >= MEMBER_RT_B_CLUE_SUSTAIN_S && recent.count() >= MEMBER_RT_B_CLUE_MIN_CONNS;
    },
    count: recent.count,
    seconds: (): number => lastAt - start,
    clear: recent.clear,
  };
}

const createSet = (): Record<MemberRtCause, Window> => ({
  a: createDenialWindow(),
  b: createHandshakeWindow(),
  'b-unknown': createHandshakeWindow(),
  c: createProbePass(),
});

/** Suppressed lines have windows of their own for each reason, so that they never add to a trigger. */
export function createWindows() {
  const main = createSet();
  const suppressed = { 'not-connected': createSet(), teardown: createSet(), busy: createSet(), grace: createSet() };
  const resetRun = createResetRun();
  const all = [resetRun, ...[main, ...Object.values(suppressed)].flatMap((set) => Object.values(set))];

  return {
    main,
    suppressed,
    resetRun,
    clearCause: (cause: MemberRtCause): void => main[cause].clear(),
    clearWindows: (): void => all.forEach((window) => window.clear()),
  };
}

export type Windows = ReturnType<typeof createWindows>;
