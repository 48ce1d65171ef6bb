/*
 * Drives the watcher with scripted findings and the arbiter with scripted cures, both on a fake
 * clock. The two are tested apart: the watcher's `recover` is a mock, and the arbiter is asked
 * directly. Most cases sit a millisecond to either side of a limit.
 */
import { createDnsRecoveryArbiter } from './arbiter';
import { createDnsDeathWatcher, type DnsHealth } from './watcher';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const DEAD = { rawIpOk: true, domainOk: false };
const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);

/**
 * Findings are used up in order, and after them every look finds DEAD. The fixed 0.5 makes the
 * varied interval exactly 135,000 ms.
 */
function watch(...findings: DnsHealth[]) {
  const recover = jest.fn(async () => undefined);
  const tunnel = { probe: jest.fn(async () => findings.shift() ?? DEAD), canBeJudged: jest.fn(() => true) };
  const watcher = createDnsDeathWatcher(recover, () => 0.5);
  watcher.start(tunnel);
  const hear = (...outcomes: boolean[]) => outcomes.forEach(watcher.observeDnsResolveOutcome);
  return { ...watcher, ...tunnel, recover, hear };
}

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

// The success leaves two failures, and a gap of 90,001 ms starts the count anew. A gap of exactly
// 90,000 does not, so the next failure is the third; the fourth finds a check running and starts
// no other.
test('only three failures in a row, close together, are looked into', async () => {
  const { hear, probe } = watch();
  hear(false, false, true, false, false);
  await pass(90_001);
  hear(false, false);
  await pass(90_000);
  expect(probe).not.toHaveBeenCalled();
  hear(false, false);
  expect(probe).toHaveBeenCalledTimes(1);
});

test.each<[string, DnsHealth[], number]>([
  ['no name resolves twice', [DEAD, DEAD], 1],
  ['names are back at the second look', [DEAD, { rawIpOk: true, domainOk: true }], 0],
  ['the whole tunnel is dead', [{ rawIpOk: false, domainOk: false }], 0],
])('when %s', async (_, findings, recoveries) => {
  const { hear, recover } = watch(...findings);
  hear(false, false, false);
  await pass(4_999);
  expect(recover).not.toHaveBeenCalled();
  await pass(1);
  // A finished check sets the count back to zero, so one more failure must not start another.
  hear(false);
  await pass(10_000);
  expect(recover).toHaveBeenCalledTimes(recoveries);
});

test.each(['stop', 'other trouble'])('a check ends with a %s between its two looks', async (end) => {
  const { hear, recover, stop, canBeJudged } = watch();
  hear(false, false, false);
  await pass(1_000);
  if (end === 'stop') stop();
  else canBeJudged.mockReturnValue(false);
  // A stop wakes the sleeper and clears its timer. Other trouble leaves the timer running, and is
  // noticed only at the second look, before anything is probed.
  expect(jest.getTimerCount()).toBe(end === 'stop' ? 0 : 1);
  await pass(10_000);
  expect(recover).not.toHaveBeenCalled();
});

test('a heartbeat makes it look after a long silence, which the background is not', async () => {
  const well = { rawIpOk: true, domainOk: true };
  const watcher = watch(well, well);
  async function looksAfter(ms: number): Promise<number> {
    await pass(ms);
    watcher.onHeartbeatTick();
    return watcher.probe.mock.calls.length;
  }
  // Both limits must be passed, 120,000 ms of silence and the planned time. The look at 135,000
  // plans the next for 270,000, so at 235,000 silence alone is not enough.
  expect([await looksAfter(134_999), await looksAfter(1), await looksAfter(100_000)]).toEqual([0, 1, 1]);
  watcher.hear(true);
  // Now the planned time is long past, and the silence since the last outcome is what holds the
  // look back.
  expect([await looksAfter(119_999), await looksAfter(1)]).toEqual([1, 2]);
  await pass(600_000);
  watcher.noteForegroundResume();
  // The resume moved both limits: 130,000 ms are silence enough, but the next look is planned
  // after 135,000.
  expect(await looksAfter(130_000)).toBe(2);
  watcher.stop();
  expect(await looksAfter(600_000)).toBe(2);
});

test('the resolver is changed first; the tunnel is reconnected when that fails or does not last', async () => {
  const cured: string[] = [];
  let doesRotate = true;
  const arbiter = createDnsRecoveryArbiter();
  const cures = {
    // `push` returns the new length, so the comparison is always true and `doesRotate` decides.
    rotateFinalLeg: async () => cured.push('rotate') > 0 && doesRotate,
    reconnect: () => cured.push('reconnect') > 0,
  };
  async function deadAfter(ms: number): Promise<string[]> {
    await pass(ms);
    await arbiter.request();
    return cured.splice(0);
  }
  arbiter.reset(cures);
  expect(await deadAfter(0)).toEqual(['rotate']);
  expect(await deadAfter(59_999)).toEqual([]);
  // 300,000 ms after the rotation, the last moment that counts as a relapse, so no second rotation
  // is tried.
  expect(await deadAfter(240_001)).toEqual(['reconnect']);
  doesRotate = false;
  // At 360,000 the relapse period is over and a rotation is tried again; as it fails, the
  // reconnect follows in the same request.
  expect(await deadAfter(60_000)).toEqual(['rotate', 'reconnect']);

  // A rotation that a new connection cut short is no reason to reconnect that one.
  arbiter.reset(cures);
  const cutShort = arbiter.request();
  arbiter.reset(cures);
  await cutShort;
  expect(cured).toEqual(['rotate']);
});
