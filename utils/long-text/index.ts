import { sleep, systemClock, type Clock } from '@/utils/clock';

/** Small enough that work on one piece is never felt, whatever the phone. */
const PIECE_CHARS = 16_384;
/** A phone draws a frame every 16 ms, on the same event loop. */
const LONGEST_STRETCH_MS = 12;

function endOfPiece(text: string, from: number, size: number): number {
  if (text.length - from <= size) return text.length;
  const within = text.lastIndexOf('\n', from + size - 1);
  const newline = within >= from ? within : text.indexOf('\n', from + size);
  return newline < 0 ? text.length : newline + 1;
}

/** Whole lines, about `size` characters at a time; a longer line stays whole. */
export function* linePieces(text: string, size = PIECE_CHARS): Generator<string, void> {
  for (let from = 0; from < text.length; ) {
    const to = endOfPiece(text, from, size);
    yield text.slice(from, to);
    from = to;
  }
}

/** Resolves at once while the event loop has been held for a short time only, else after others had their turn. */
export function createPause(clock: Clock = systemClock): () => Promise<void> | undefined {
  let since = clock.now();
  return () => {
    if (clock.now() - since < LONGEST_STRETCH_MS) return undefined;
    return sleep(0, clock).then(() => {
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
