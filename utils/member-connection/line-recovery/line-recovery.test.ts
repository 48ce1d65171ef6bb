import { systemClock } from '@/utils/common/clock';
import { createMemberLineRecoveryWatch, judgeMemberLineRecovery, type MemberLineRecoveryWatchOptions } from '.';

const T = 1_000_000;
const pass = jest.advanceTimersByTime;

/** A watch for a line denied at T. */
function started(changes: Partial<MemberLineRecoveryWatchOptions>) {
  const told: string[] = [];
  const watch = createMemberLineRecoveryWatch({
    clock: systemClock,
    lastUsableEvidenceAtMs: () => T + 40_000,
    canClear: () => true,
    onRecovered: () => told.push(`recovered@${(Date.now() - T) / 1000}`),
    onQuietWithoutEvidence: () => told.push(`quiet@${(Date.now() - T) / 1000}`),
    ...changes,
  });
  watch.start(T);
  return { watch, told };
}

const brokenUntil = <V>(seconds: number, value: V) => (): V => {
  if (Date.now() < T + seconds * 1000) throw new Error('broken');
  return value;
};

beforeEach(() => jest.useFakeTimers({ now: T }));
afterEach(() => jest.useRealTimers());

test.each([
  [120_000, 30_000, { recovered: true, quietEnough: true, quietMs: 120_000, evidenceGapMs: 30_000 }],
  [120_000, 29_999, { recovered: false, quietEnough: true }],
  [119_999, 30_000, { recovered: false, quietEnough: false }],
  [-5, 0, { quietMs: 0, evidenceGapMs: -1 }],
])('%i ms after a denial, with evidence %i ms after it', (quietMs, gapMs, expected) => {
  const times = { nowMs: T + quietMs, lastDeniedAtMs: T, lastUsableEvidenceAtMs: T + gapMs };
  expect(judgeMemberLineRecovery(times)).toMatchObject(expected);
});

test.each<[string, Partial<MemberLineRecoveryWatchOptions>, string[]]>([
  ['good evidence', {}, ['recovered@120']],
  ['an owner who is not ready', { canClear: () => Date.now() > T + 140_000 }, ['recovered@150']],
  ['an owner who fails', { canClear: brokenUntil(130, true) }, ['recovered@135']],
  ['late evidence', { lastUsableEvidenceAtMs: brokenUntil(200, T + 190_000) }, ['quiet@120', 'recovered@210']],
])('with %s the watch ends by itself', (_, changes, expected) => {
  const { watch, told } = started(changes);
  pass(600_000);
  expect([told, watch.isArmed(), jest.getTimerCount()]).toEqual([expected, false, 0]);
});

test('a further denial starts the quiet time anew', () => {
  const { watch, told } = started({ lastUsableEvidenceAtMs: () => T + 130_000 });
  pass(100_000);
  watch.noteDenied();
  pass(600_000);
  expect(told).toEqual(['recovered@225']);
});

test('each start tells once of a quiet line, and a cancel leaves no timer', () => {
  const { watch, told } = started({ lastUsableEvidenceAtMs: () => 0 });
  pass(200_000);
  watch.start(Date.now());
  pass(200_000);
  watch.cancel();
  expect([told, watch.isArmed(), jest.getTimerCount()]).toEqual([['quiet@120', 'quiet@320'], false, 0]);
});
