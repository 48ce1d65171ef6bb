import { createQueue } from '@/platform/in-order';
import { sleep, systemClock, type Clock } from '@/utils/common/clock';

/** Small enough that work on one piece is never felt, whatever the phone. */
const PIECE_CHARS = 16_384;
/** A phone draws a frame every 16 ms, on the same event loop. */
const LONGEST_STRETCH_MS = 12;
/** The work goes on also where the loop is never idle. */
const LONGEST_PAUSE_MS = 50;

function endOfPiece(text: string, from: number, size: number): number {
  if (text.length - from <= size) return text.length;
  const within = text.lastIndexOf('\n', from + size - 1);
  const end = within >= from ? within : text.indexOf('\n', from + size);
  return end < 0 ? text.length : end + 1;
}

/** Whole lines, about `size` characters at a time; a longer line stays whole. */
export function* linePieces(text: string, size = PIECE_CHARS): Generator<string, void> {
  for (let from = 0; from < text.length; ) {
    const to = endOfPiece(text, from, size);
    yield text.slice(from, to);
    from = to;
  }
}

/** Android stops timers while the app is off the screen, and a report would wait for its return; idle callbacks go on. */
export function afterOthers(clock: Clock = systemClock): Promise<void> {
  if (typeof requestIdleCallback === 'undefined') return sleep(0, clock);
  return new Promise((resolve) => void requestIdleCallback(() => resolve(), { timeout: LONGEST_PAUSE_MS }));
}

export type Pause = () => Promise<void> | undefined;

/** Resolves at once while the event loop has been held for a short time only, else after others had their turn. */
export function createPause(clock: Clock = systemClock): Pause {
  let since = clock.now();
  return () => {
    if (clock.now() - since < LONGEST_STRETCH_MS) return undefined;
    return afterOthers(clock).then(() => {
      since = clock.now();
    });
  };
}

/** Puts a long text through the work piece by piece, in order, and shares the event loop meanwhile. */
export async function mapLongText(text: string, work: (lines: string) => string, clock?: Clock): Promise<string> {
  const pause = createPause(clock);
  const done: string[] = [];
  for (const lines of linePieces(text)) {
    done.push(work(lines));
    await pause();
  }
  return done.join('');
}

/** Reads long UTF-8 text; a phone decodes it in script, a few megabytes a second. */
export async function decodeLongText(bytes: Uint8Array, pause = createPause()): Promise<string> {
  const decoder = new TextDecoder();
  const done: string[] = [];
  for (let from = 0; from < bytes.length; from += PIECE_CHARS) {
    const to = from + PIECE_CHARS;
    done.push(decoder.decode(bytes.subarray(from, to), { stream: to < bytes.length }));
    await pause();
  }
  return done.join('');
}

const enqueue = createQueue();
let waiting = 0;
let sharedPause: Pause;

/**
 * Runs work on a long text after all that was handed in before it. Such works share one pause:
 * side by side, their stretches would add up to a long one.
 */
export function inTurn<Value>(work: (pause: Pause) => Promise<Value>): Promise<Value> {
  if (waiting === 0) sharedPause = createPause();
  waiting += 1;
  return enqueue(() => work(sharedPause)).finally(() => (waiting -= 1));
}

/** For a body that may arrive together with others. */
export const decodeInTurn = (bytes: Uint8Array): Promise<string> => inTurn((pause) => decodeLongText(bytes, pause));
