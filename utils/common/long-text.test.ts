/*
 * Checks how long text is cut into pieces, worked through with pauses, and queued. Where pauses
 * matter, a clock that advances on every reading makes them come at known points without real
 * waiting.
 */
import { systemClock } from '@/utils/common/clock';
import { decodeLongText, inTurn, linePieces, mapLongText } from './long-text';

test('pieces hold whole lines, and a line that is longer on its own', () => {
  // The first piece fills the size of 6 exactly; the next line has 8 characters and is not cut.
  expect([...linePieces('ab\ncd\nefghijk\nl', 6)]).toEqual(['ab\ncd\n', 'efghijk\n', 'l']);
  expect([...linePieces('')]).toEqual([]);
});

test('long work lets others have their turn, and keeps its order', async () => {
  let now = 0;
  // Each reading adds 5 ms, so the third check sees 15 ms, above the limit of 12, and pauses.
  const clock = { ...systemClock, now: () => (now += 5) };
  // At 10,001 characters a line, two exceed a piece, so each line is worked on alone.
  const text = Array.from({ length: 9 }, (_, at) => `${at}${'x'.repeat(9_999)}\n`).join('');
  const order: string[] = [];
  setTimeout(() => order.push('timer'), 0);
  const work = (lines: string) => {
    order.push(lines.charAt(0));
    return lines.toUpperCase();
  };
  expect((await mapLongText(text, work, clock)) === text.toUpperCase()).toBe(true);
  expect(order.indexOf('timer')).toBeGreaterThan(0);
  expect(order.indexOf('timer')).toBeLessThan(order.length - 1);
});

test('long work goes on while a phone has stopped its timers', async () => {
  let now = 0;
  // This setTimer never calls back, so the work can end only through the idle callback.
  const clock = { ...systemClock, now: () => (now += 20), setTimer: jest.fn() };
  const idle = jest.fn((work: () => void) => setImmediate(work));
  Object.assign(globalThis, { requestIdleCallback: idle });
  const done = await mapLongText('a\n', (lines) => lines, clock).finally(() => {
    Reflect.deleteProperty(globalThis, 'requestIdleCallback');
  });
  expect([done, idle.mock.calls.length]).toEqual(['a\n', 1]);
});

test('works in turn run one after the other on one pause, also after one that failed', async () => {
  const steps: string[] = [];
  // A set of one pause shows that b, handed in while a was waiting, got the same one.
  const pauses = new Set<unknown>();
  const work = (name: string) =>
    inTurn(async (pause) => {
      pauses.add(pause);
      steps.push(`${name} begins`);
      await Promise.resolve();
      steps.push(`${name} ends`);
      if (name === 'a') throw new Error('broken');
    });
  const ends = await Promise.allSettled([work('a'), work('b')]);
  expect(ends.map(({ status }) => status)).toEqual(['rejected', 'fulfilled']);
  expect([steps, pauses.size]).toEqual([['a begins', 'a ends', 'b begins', 'b ends'], 1]);
});

test('letters of several bytes survive the decoding in pieces', async () => {
  // 3,000 lines of 16 bytes make 48,000 bytes, which are decoded in three pieces.
  const text = '線路 ✓ 😀\n'.repeat(3_000);
  expect((await decodeLongText(new TextEncoder().encode(text))) === text).toBe(true);
});
