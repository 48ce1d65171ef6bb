import { failing, keyValue, stored } from '@/tests/platform/key-value';
import { fireMarker } from '@/utils/fire-marker';
import { createNodeCooldown } from './cooldown';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));

const MINUTE = 60_000;
const START = 1_800_000_000_000;
const KEY = 'member_node_cooldown_v1.veltrane.m5';
const ACCOUNT = { brandId: 'veltrane', accountId: 5 };
const report = (deniedLines = 5) => ({ deniedLines, deniedConns: 2, reason: 'threshold_reached' });
const markers = () => jest.mocked(fireMarker).mock.calls;
const nodes = [{ nodeId: 1 }, { nodeId: 2 }, { nodeId: 3 }];
/** Lets the queued reads and writes run. */
const settle = () => jest.advanceTimersByTimeAsync(0);

beforeEach(() => {
  jest.useFakeTimers({ now: START });
  jest.clearAllMocks();
  stored.clear();
  failing.clear();
});
afterEach(() => jest.useRealTimers());

test('a node that keeps denying cools for a quarter of an hour from its last report', () => {
  const { recordMemberNodeDenied, getCooledMemberNodeIds } = createNodeCooldown();
  recordMemberNodeDenied(1, report(4));
  recordMemberNodeDenied(Number.NaN, report());
  expect(getCooledMemberNodeIds()).toEqual([]);
  recordMemberNodeDenied(1, report());
  recordMemberNodeDenied(1, report(), START + 10 * MINUTE);
  expect(markers()).toEqual([
    ['vpn316-member-node-cooldown', expect.objectContaining({ action: 'entered', winner_node: 1, cooled_count: 1 })],
  ]);
  expect(getCooledMemberNodeIds(START + 25 * MINUTE - 1)).toEqual([1]);
  expect(getCooledMemberNodeIds(START + 25 * MINUTE)).toEqual([]);
});

test('at most 32 nodes cool at a time, and those from longest ago leave', () => {
  const { recordMemberNodeDenied, getCooledMemberNodeIds } = createNodeCooldown();
  for (let node = 1; node <= 33; node++) recordMemberNodeDenied(node, report(), START + node);
  expect(getCooledMemberNodeIds()).not.toContain(1);
  expect(markers().at(-1)?.[1]).toMatchObject({ winner_node: 33, cooled_count: 32 });
});

test('cooled nodes are left out; when all are, a connect takes the oldest and a pick chooses among all', () => {
  const { recordMemberNodeDenied, filterCooledMemberNodes, smartPickCandidates } = createNodeCooldown();
  expect(filterCooledMemberNodes([])).toEqual({ nodes: [], skipped: [], bailout: false });
  recordMemberNodeDenied(3, report(), START + 2);
  recordMemberNodeDenied(2, report(), START + 1);
  expect(filterCooledMemberNodes(nodes)).toEqual({ nodes: [{ nodeId: 1 }], skipped: [2, 3], bailout: false });
  expect(smartPickCandidates(nodes)).toEqual({ nodes: [{ nodeId: 1 }], excluded: [2, 3], allCooled: false });
  recordMemberNodeDenied(1, report(), START + 3);
  expect(filterCooledMemberNodes(nodes)).toEqual({ nodes: [{ nodeId: 2 }], skipped: [1, 2, 3], bailout: true });
  expect(smartPickCandidates(nodes)).toEqual({ nodes, excluded: [1, 2, 3], allCooled: true });
});

test('the next run of the app knows what still cools', async () => {
  const inOneHour = { nodeId: 1, expiresAt: START + 60 * MINUTE, deniedLines: 9 };
  stored.set(KEY, JSON.stringify([inOneHour, { nodeId: 2, expiresAt: START }, { nodeId: '3', expiresAt: START + 1 }]));
  const { hydrateMemberNodeCooldown, ...cooldown } = createNodeCooldown();
  cooldown.recordMemberNodeDenied(3, report());
  expect(await hydrateMemberNodeCooldown(ACCOUNT)).toEqual({ outcome: 'loaded', loaded: 1, droppedExpired: 1 });
  await settle();
  const expiresAt = START + 15 * MINUTE;
  expect(JSON.parse(stored.get(KEY) ?? '')).toEqual([
    { nodeId: 3, expiresAt, deniedLines: 5 },
    { nodeId: 1, expiresAt, deniedLines: 9 },
  ]);

  expect(await hydrateMemberNodeCooldown({ ...ACCOUNT, accountId: 7 })).toMatchObject({ outcome: 'empty' });
  expect(cooldown.getCooledMemberNodeIds()).toEqual([]);
  cooldown.recordMemberNodeDenied(1, report());
  await settle();
  stored.clear();
  expect(await hydrateMemberNodeCooldown({ ...ACCOUNT, accountId: null })).toMatchObject({ outcome: 'no_account' });
  cooldown.recordMemberNodeDenied(1, report());
  await settle();
  expect(stored.size).toBe(0);
});

test.each(['a write that waits', 'a write under way', 'a reading'])('a sign-out is not undone by %s', async (work) => {
  const cooldown = createNodeCooldown();
  stored.set(KEY, JSON.stringify([{ nodeId: 2, expiresAt: START + 1 }]));
  const reading = cooldown.hydrateMemberNodeCooldown(ACCOUNT);
  if (work !== 'a reading') {
    await reading;
    await settle();
    cooldown.recordMemberNodeDenied(1, report());
  }
  if (work === 'a write under way') {
    const slowly = async (key: string, value: string) => {
      await new Promise((resolve) => setTimeout(resolve, 100));
      stored.set(key, value);
    };
    jest.spyOn(keyValue, 'set').mockImplementationOnce(slowly);
    await settle();
  }
  const cleared = cooldown.clearMemberNodeCooldownForLogout();
  await jest.advanceTimersByTimeAsync(100);
  await cleared;
  expect([stored.size, cooldown.getCooledMemberNodeIds()]).toEqual([0, []]);
  expect((await reading).outcome).toBe(work === 'a reading' ? 'superseded' : 'loaded');
  // What comes in late is not about the next member either.
  cooldown.recordMemberNodeDenied(1, report());
  await cooldown.hydrateMemberNodeCooldown({ ...ACCOUNT, accountId: null });
  expect(cooldown.getCooledMemberNodeIds()).toEqual([]);
});

test('a write that still waits when another account comes leaves the copy of the first one alone', async () => {
  const cooldown = createNodeCooldown();
  await cooldown.hydrateMemberNodeCooldown(ACCOUNT);
  cooldown.recordMemberNodeDenied(1, report());
  await settle();
  cooldown.recordMemberNodeDenied(2, report());
  const reading = cooldown.hydrateMemberNodeCooldown({ ...ACCOUNT, accountId: 7 });
  cooldown.recordMemberNodeDenied(3, report());
  await reading;
  await settle();
  expect(JSON.parse(stored.get(KEY) ?? '')).toMatchObject([{ nodeId: 1 }]);
});

test('a store that fails is reported, and the next change is written all the same', async () => {
  const cooldown = createNodeCooldown();
  failing.add('get').add('set');
  expect(await cooldown.hydrateMemberNodeCooldown(ACCOUNT)).toMatchObject({ outcome: 'read_failed' });
  cooldown.recordMemberNodeDenied(1, report());
  await settle();
  expect(markers().at(-1)).toEqual(['vpn575-cooldown-persist-failed', { op: 'write', reason: 'Error' }]);
  failing.clear();
  cooldown.recordMemberNodeDenied(2, report());
  await settle();
  expect(JSON.parse(stored.get(KEY) ?? '')).toHaveLength(2);
  failing.add('remove');
  await cooldown.clearMemberNodeCooldownForLogout();
  expect(markers().at(-1)?.[1]).toMatchObject({ op: 'remove' });
});

test('its observer hears of every report, and may fail', () => {
  const cooldown = createNodeCooldown();
  const observer = jest.fn(() => {
    throw new Error('observer');
  });
  cooldown.setMemberNodeCooldownObserver(observer);
  cooldown.recordMemberNodeDenied(1, report());
  cooldown.clearMemberNodeCooldownObserver(() => undefined);
  cooldown.recordMemberNodeDenied(1, report());
  cooldown.clearMemberNodeCooldownObserver(observer);
  cooldown.recordMemberNodeDenied(1, report());
  expect(observer.mock.calls).toEqual([[1], [1]]);
});
