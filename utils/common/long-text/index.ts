import { sleep, systemClock, type Clock } from '@/utils/common/clock';
import { utf8Decode } from '@/utils/common/codec';

/** Small enough that work on one piece is never felt, whatever the phone. */
const PIECE_CHARS = 16_384;
/** A phone draws a frame every 16 ms, on the same event loop. */
const LONGEST_STRETCH_MS = 12;
/** The work goes on also where the loop is never idle. */
const LONGEST_PAUSE_MS = 50;

/** A text or its bytes. */
interface Lines<Unit> {
  readonly length: number;
  indexOf(unit: Unit, from: number): number;
  lastIndexOf(unit: Unit, from: number): number;
}

function endOfPiece<Unit>(lines: Lines<Unit>, newline: Unit, from: number, size: number): number {
  if (lines.length - from <= size) return lines.length;
  const within = lines.lastIndexOf(newline, from + size - 1);
  const end = within >= from ? within : lines.indexOf(newline, from + size);
  return end < 0 ? lines.length : end + 1;
}

/** Whole lines, about `size` characters at a time; a longer line stays whole. */
export function* linePieces(text: string, size = PIECE_CHARS): Generator<string, void> {
  for (let from = 0; from < text.length; ) {
    const to = endOfPiece(text, '\n', from, size);
    yield text.slice(from, to);
    from = to;
  }
}

/** Android stops timers while the app is off the screen, and a report would wait for its return; idle callbacks go on. */
function afterOthers(clock: Clock): Promise<void> {
  if (typeof requestIdleCallback === 'undefined') return sleep(0, clock);
  return new Promise((resolve) => void requestIdleCallback(() => resolve(), { timeout: LONGEST_PAUSE_MS }));
}

/** Resolves at once while the event loop has been held for a short time only, else after others had their turn. */
export function createPause(clock: Clock = systemClock): () => Promise<void> | undefined {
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
export async function decodeLongText(bytes: Uint8Array, clock?: Clock): Promise<string> {
  const pause = createPause(clock);
  const done: string[] = [];
  for (let from = 0; from < bytes.length; ) {
    const to = endOfPiece(bytes, 0x0a, from, PIECE_CHARS);
    done.push(utf8Decode(bytes.subarray(from, to)));
    from = to;
    await pause();
  }
  return done.join('');
}
