import type { EngineClock } from './host';
import type { Kept } from './kept';
import { nativeError, type NativeFault } from './native-error';

/** How an operation of the native part behaves in place of its own way. */
export interface Play {
  /** The native part is too old to have it. Counts only while it is set, not for a single call. */
  missing?: boolean;
  delayMs?: number;
  neverSettles?: boolean;
  /** Rejects, with a native reason such as "sing_box_dial_error". */
  fails?: NativeFault | string;
  answer?: unknown;
  /** With an answer, a failure or no end: the work is done all the same. */
  works?: boolean;
}

export interface PlayList {
  always: Record<string, Play>;
  next: Record<string, readonly Play[]>;
}

type Operation = (...args: never[]) => unknown;

/** Offers operations as a native module does, each of which a test can make behave in its own way. */
export function stageModule<M extends object>(
  own: M,
  plays: Kept<PlayList>,
  clock: EngineClock,
  onCall: (name: string, answer: Promise<unknown>) => void,
) {
  const operations = own as Record<string, Operation>;
  const module: Record<string, unknown> = {};
  /** The calls that still wait out the delay of their play. */
  const delayed = new Set<{ name: string; fail: (error: Error) => void }>();

  function waitOut(name: string, delayMs: number): Promise<void> {
    return new Promise((resolve, fail) => {
      const call = { name, fail };
      delayed.add(call);
      clock.setTimer(() => {
        delayed.delete(call);
        resolve();
      }, delayMs);
    });
  }

  function takePlay(name: string): Play | undefined {
    const { always, next } = plays.now;
    const [first, ...rest] = next[name] ?? [];
    if (first) plays.change({ next: { ...next, [name]: rest } });
    return first ?? always[name];
  }

  async function run(name: string, args: never[]): Promise<unknown> {
    const work = async () => operations[name]?.(...args);
    const play = takePlay(name);
    if (!play) return work();
    if (play.delayMs) await waitOut(name, play.delayMs);
    const isReplaced = play.neverSettles || play.fails !== undefined || 'answer' in play;
    const result = isReplaced && !play.works ? undefined : await work();
    if (play.neverSettles) return new Promise(() => undefined);
    if (play.fails !== undefined) throw nativeError(play.fails);
    return 'answer' in play ? play.answer : result;
  }

  function call(name: string, args: never[]): Promise<unknown> {
    const answer = run(name, args);
    onCall(name, answer);
    return answer;
  }

  /** A missing operation is no property at all, and one that only a test knows becomes one. */
  function offer(name: string): void {
    const { always, next } = plays.now;
    const isKnown = name in operations || name in always || name in next;
    if (!isKnown || always[name]?.missing) delete module[name];
    else module[name] = (...args: never[]) => call(name, args);
  }

  const offerAll = () => [...Object.keys(operations), ...Object.keys(plays.now.always)].forEach(offer);
  offerAll();

  return {
    module: module as M,
    play(name: string, play: Play): void {
      plays.change({ always: { ...plays.now.always, [name]: play } });
      offer(name);
    },
    playNext(name: string, ...more: readonly Play[]): void {
      const { next } = plays.now;
      plays.change({ next: { ...next, [name]: [...(next[name] ?? []), ...more] } });
      offer(name);
    },
    /** Fails the calls of an operation that are still delayed. Says whether there were any. */
    cutOff(name: string, fault: NativeFault | string): boolean {
      const calls = [...delayed].filter((call) => call.name === name);
      for (const call of calls) {
        delayed.delete(call);
        call.fail(nativeError(fault));
      }
      return calls.length > 0;
    },
    reset(): void {
      const names = [...Object.keys(plays.now.always), ...Object.keys(plays.now.next)];
      plays.change({ always: {}, next: {} });
      names.forEach(offer);
    },
  };
}
