/*
 * Runs the ban list against a key-value store in memory and Jest's fake time, which starts at
 * 1,000 ms so that ban ends are exact. Each list has its own map over the shared store, so making
 * a second one plays a restart.
 */
import { failing, stored } from '@/tests/platform/key-value';
import { logApp } from '@/utils/logger';
import { createOutboundBanList } from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const KEY = 'outbound:banList:v1';
const BAN_MS = 1_800_000;

beforeEach(() => {
  jest.useFakeTimers({ now: 1_000 });
  stored.clear();
  failing.clear();
});

/**
 * The tag is padded here and bare in the tests, which shows that it is trimmed. All failures start
 * before the stored list has been read.
 */
async function withFailures(count: number) {
  const list = createOutboundBanList();
  const records = await Promise.all(Array.from({ length: count }, () => list.recordOutboundFailure(' trojan ')));
  return { list, records };
}

test('the third failure bans for half an hour, whatever is recorded meanwhile', async () => {
  const { list, records } = await withFailures(4);
  expect(records.map(({ failCount, newlyBanned }) => [failCount, newlyBanned])).toEqual([
    [1, false],
    [2, false],
    [3, true],
    [3, false],
  ]);
  await list.recordOutboundSuccess('trojan');
  expect(list.getBanListSnapshot()).toEqual({
    trojan: { failCount: 0, bannedUntil: 1_000 + BAN_MS, firstFailAt: 1_000 },
  });
  // The ban runs until 1,801,000: at 1,800,999 it still holds, and one millisecond later it is
  // over.
  jest.advanceTimersByTime(BAN_MS - 1);
  expect([...list.getBannedOutboundsSync()]).toEqual(['trojan']);
  jest.advanceTimersByTime(1);
  expect([...list.getBannedOutboundsSync()]).toEqual([]);
});

test('a success ends a count, and a change of network ends a ban', async () => {
  const { list } = await withFailures(2);
  await list.recordOutboundSuccess('trojan');
  // Had the success not ended the count of 2, this failure would be the third and would ban.
  expect(await list.recordOutboundFailure('trojan', 2)).toMatchObject({ failCount: 1 });
  expect(await list.recordOutboundFailure('trojan', 2)).toMatchObject({ newlyBanned: true });
  await list.resetOnNetworkChange();
  expect([list.getBannedOutboundsSync().size, stored.get(KEY)]).toEqual([0, '{}']);
});

test.each([
  ['a running ban', 3, BAN_MS - 1, ['trojan']],
  ['a lapsed ban', 3, BAN_MS, []],
  ['a recent count', 2, BAN_MS - 1, ['trojan']],
  ['an old count', 2, BAN_MS, []],
])('after a restart with %s', async (_, failures, passedMs, tags) => {
  await withFailures(failures);
  jest.advanceTimersByTime(passedMs);
  const list = createOutboundBanList();
  // This call only sets the read going; advancing by 0 ms then lets it finish without ageing the
  // entries.
  expect(list.getBannedOutboundsSync().size).toBe(0);
  await jest.advanceTimersByTimeAsync(0);
  expect(Object.keys(list.getBanListSnapshot())).toEqual(tags);
});

test('a store that fails is logged, and the list goes on in memory', async () => {
  // Names the store operations that are to fail.
  failing.add('get').add('set');
  const { list } = await withFailures(3);
  expect([...list.getBannedOutboundsSync()]).toEqual(['trojan']);
  expect(logApp).toHaveBeenCalledWith('warn', '[OutboundBanList] load failed', { error: 'get failed' });
  expect(logApp).toHaveBeenCalledWith('warn', '[OutboundBanList] persist failed', { error: 'set failed' });
});
