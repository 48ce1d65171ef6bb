import { startPhoneTimers } from '@/tests/platform/timers';
import { logApp } from '@/utils/logger';
import { seededRandom, type Random } from './random';

const GAPS_MS = [400, 2_000, 2_000, 4_000, 4_000, 8_000, 25_000] as const;
const GAPS_IN_WORK_MS = [0, 50, 200, 500, 1_500, 4_000] as const;
const LOOK_EVERY_MS = 100;

export const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);

/** Gives the app the seed's clock and chance. `offences` begins with the errors that the dashboard did not expect. */
export function setStage(seed: number, trail: string[]) {
  const timers = startPhoneTimers({ now: Date.UTC(2030, 0, 1) });
  jest.spyOn(Math, 'random').mockImplementation(seededRandom(-seed).next);
  const offences: string[] = [];
  const note = (text: string) => trail.push(`${new Date().toISOString().slice(14, 23)} ${text}`);
  jest.mocked(logApp).mockImplementation((_, message, data) => {
    if (message.startsWith('[Dashboard]')) offences.push(`${message} ${String(data)}`);
    if (process.env['DRILL_LOG']) note(`    ${message} ${JSON.stringify(data) ?? ''}`.slice(0, 240));
  });
  return { random: seededRandom(seed), timers, offences, note };
}

/** A gap ends soon after work on the tunnel has begun, so that the next move lands inside its waits. */
export async function passGap({ next, pick }: Random, isAtWork: () => boolean): Promise<void> {
  for (let leftMs = next() * 2 * pick(GAPS_MS); leftMs > 0 && !isAtWork(); leftMs -= LOOK_EVERY_MS) {
    await pass(LOOK_EVERY_MS);
  }
  await pass(next() * pick(GAPS_IN_WORK_MS));
}
