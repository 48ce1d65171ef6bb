/*
 * Runs a plain dashboard against a played service and a key-value store held in memory, and checks
 * what the node list shows, keeps and refuses. Each test starts from a dashboard that has its
 * rows, spoils the list's answer, the kept entry or the store, and then loads or reopens. A load
 * writes the kept entry anew, so changes to that entry have to come after it.
 */
import { logged, MINUTE, openPlainDashboard, pass, type PlainDashboard } from '@/tests/fixtures/plain-dashboard';
import { openNextDashboard } from '@/tests/fixtures/dashboard';
import { fired } from '@/tests/fixtures/fired-markers';
import { storeSignIn } from '@/tests/fixtures/plain-user';
import { failing, stored } from '@/tests/platform/key-value';
import { declined, ROUTES } from '@/tools/service/plain';
import { DEFAULT_CLIENT_PERMISSIONS } from '@/utils/credentials/jwt';
import { MANIFEST_VERSION_KEY, NODE_CACHE_KEY, nodeCacheKeyForUser } from '@/utils/nodes/list-keys';
import { MERGED_VLESS_ID } from '@/utils/nodes/rows';

const POLICIES_KEY = 'dns_txt_discovery_policy_v1';

let screen: PlainDashboard;
let cacheKey: string;

const load = (ms = 1_000) => Promise.all([screen.actions.nodes.loadNodeList(), pass(ms)]);
const firstIp = () => screen.plain.nodes.withId(201).ip;
const listRequests = () => screen.asked(ROUTES.nodes);
const answerList = (data: unknown, headers = {}) =>
  screen.service.faults.set(ROUTES.nodes, { body: { code: 0, data }, headers });

/** The backend refuses its list, and nothing tells where else to look. */
function loseList(): void {
  screen.service.faults.set(ROUTES.nodes, declined('維護中'));
  // The refusal alone would not do: with this entry still kept, the rows arrive by the signed
  // record, as a test below shows.
  stored.delete(POLICIES_KEY);
}

function changeCache(change: object): void {
  // Only the named fields change and the rows stay. A load must have written the entry before.
  stored.set(cacheKey, JSON.stringify({ ...JSON.parse(stored.get(cacheKey) ?? ''), ...change }));
}

async function reopen(ms = 1_000): Promise<void> {
  screen.close();
  // Whatever openNextDashboard does not return is carried over, and what was stored stays, as at a
  // restart of the app.
  screen = { ...screen, ...openNextDashboard(screen) };
  await pass(ms);
}

beforeEach(async () => {
  screen = await openPlainDashboard();
  cacheKey = nodeCacheKeyForUser(screen.user.id);
});
afterEach(async () => {
  // One case leaves 'get' failing, which would otherwise reach the next test.
  failing.clear();
  screen.close();
  await screen.leave();
});

test("the rows come from the backend's list, never from the member service, and are kept without a way to them", () => {
  const { ipList, ...state } = screen.store.get();
  expect([ipList.length, ipList[0]?.ip]).toEqual([8, firstIp()]);
  expect(state).toMatchObject({ selectedRegion: 201, isLoading: false, hasError: false });
  expect(screen.service.requests.filter((request) => /\/api\/(v1|connection)\//.test(request))).toEqual([]);
  expect(stored.get(cacheKey)).toContain('香港 01');
  expect(stored.get(cacheKey)).not.toMatch(/203\.0\.113|:8443|password|uuid/);
});

test('kept rows are shown at once, and fresh ones take their place without moving the selection', async () => {
  const measureAll = jest.fn().mockResolvedValue(undefined);
  screen.hear({ latencies: { ...screen.inputs.get().latencies, measureAll } });
  screen.service.faults.set(ROUTES.nodes, { delayMs: 3_000 });
  stored.set(NODE_CACHE_KEY, 'of any user');
  // With its marker gone too, the shared entry has to be cleared again on reopening, which the
  // last line checks.
  stored.delete(`${NODE_CACHE_KEY}:legacy_cleared_v1`);
  await reopen();
  // One second in, the answer is still two seconds away: these rows can only be the kept ones,
  // hence without ip and config.
  expect(screen.store.get().isLoading).toBe(false);
  expect(screen.store.get().ipList[0]).toMatchObject({ id: 201, name: '香港 01', ip: '', config: '' });
  screen.store.set({ selectedRegion: 203 });
  await pass(3_000);
  expect([screen.store.get().ipList[0]?.ip, screen.store.get().selectedRegion]).toEqual([firstIp(), 203]);
  expect(measureAll.mock.calls.map(([, options]) => options)).toMatchObject([{ source: 'cache' }, { source: 'fresh' }]);
  expect(stored.has(NODE_CACHE_KEY)).toBe(false);
});

// The last value tells whether the kept rows are shown. 40 minutes pass and 61 do not, so the age
// limit lies between; a missing version is accepted, a different one is not.
test.each<[string, () => unknown, boolean]>([
  ['40 minutes old', () => changeCache({ ts: Date.now() - 40 * MINUTE }), true],
  ['without a version', () => changeCache({ cachedManifestSchemaVersion: null }), true],
  ['61 minutes old', () => changeCache({ ts: Date.now() - 61 * MINUTE }), false],
  ['from the future', () => changeCache({ ts: Date.now() + MINUTE }), false],
  ['of another brand', () => changeCache({ scopeKey: `other:${screen.user.id}` }), false],
  ['with addresses', () => changeCache({ publicOnly: false }), false],
  ['of another form', () => changeCache({ cachedManifestSchemaVersion: '2020-01-01' }), false],
  ['in a broken store', () => failing.add('get'), false],
])('when the list fails, kept rows %s', async (_, change, areShown) => {
  answerList(screen.store.get().ipList, { 'x-manifest-schema-version': '2026-01-01' });
  await load();
  loseList();
  change();
  await reopen();
  const { ipList, hasError, isLoading } = screen.store.get();
  // Kept rows stand in without an error here; the error appears only when there is nothing to
  // show.
  expect([ipList.length, hasError, isLoading]).toEqual([areShown ? 8 : 0, !areShown, false]);
});

test('what is no row is left out, and a list without any is an error until a retry brings one', async () => {
  stored.clear();
  answerList([null, { name: 'no id' }]);
  await reopen();
  expect(screen.store.get()).toMatchObject({ ipList: [], hasError: true });
  // Of these only the second is a row: 7 is dropped, and an ip that is no text becomes empty. As
  // the list holds vless alone, the selection goes to the merged entry.
  answerList([7, { id: 9, nodeType: 'vless', ip: 5 }]);
  await load();
  const ipList = [{ id: 9, ip: '' }];
  expect(screen.store.get()).toMatchObject({ ipList, selectedRegion: MERGED_VLESS_ID, hasError: false });
});

test('the signed record leads to the rows when the backend does not list them', async () => {
  screen.service.faults.set(ROUTES.nodes, declined('維護中'));
  await reopen(5_000);
  expect(screen.store.get().ipList[0]?.ip).toBe(firstIp());
});

test("a new form of the rows drops every user's kept ones, but not those that brought it", async () => {
  stored.set(MANIFEST_VERSION_KEY, '2020-01-01').set(nodeCacheKeyForUser(5), 'of another user');
  answerList([{ id: 9, name: '新節點' }], { 'x-manifest-schema-version': '2026-02-02' });
  await load();
  expect([stored.has(nodeCacheKeyForUser(5)), stored.get(MANIFEST_VERSION_KEY)]).toEqual([false, '2026-02-02']);
  // These rows survive because reconcileAfterLoad clears before the new list is written; the other
  // way round they would go as well.
  expect(stored.get(cacheKey)).toContain('新節點');
});

test("another user sees neither the rows of the one before nor that one's late list", async () => {
  const { service, store, hear } = screen;
  // A new token for the same user: followUser sees equal ids and leaves the rows alone.
  hear({ token: (await storeSignIn(service)).token });
  await pass(0);
  expect(store.get().ipList).toHaveLength(8);

  service.faults.set(ROUTES.nodes, { delayMs: 2_000, body: { code: 0, data: [{ id: 9, name: '遲到' }] } });
  void screen.actions.nodes.loadNodeList();
  await pass(100);
  // The first request already has its 2-second answer. The new user's list is due about 4,100 ms
  // after that request, so at 3,100 the late one has come and been dropped, and at 5,100 the right
  // one is there.
  service.faults.set(ROUTES.nodes, { delayMs: 4_000 });
  hear({ token: (await storeSignIn(service, 'daily')).token });
  await pass(3_000);
  expect(store.get()).toMatchObject({ ipList: [], isLoading: true });
  await pass(2_000);
  expect([store.get().ipList.length, store.get().isLoading]).toEqual([8, false]);
  expect([...stored.values()].join()).not.toContain('遲到');
});

test('the background refresh waits a minute, and stays away from a switch', async () => {
  const { actions, store } = screen;
  const asksAfter = async (ms: number, isSwitchingNode: boolean) => {
    await pass(ms);
    const before = listRequests();
    store.set({ isSwitchingNode });
    actions.nodes.refreshNodeListThrottled('focus');
    await pass(1_000);
    return listRequests() > before;
  };
  // The first call is refused for the switch and does not start the minute, so the second asks at
  // once; the third comes about 11 seconds later and is held back.
  const asked = [await asksAfter(MINUTE, true), await asksAfter(0, false), await asksAfter(10_000, false)];
  expect(asked).toEqual([false, true, false]);
});

test('a connect gets fresh rows, else kept ones that show the error, else the reason', async () => {
  const forConnect = async () => (await Promise.all([screen.actions.rows.loadIpListForConnect(204), pass(1_000)]))[0];
  stored.delete(cacheKey);
  expect((await forConnect())[0]?.ip).toBe(firstIp());
  expect(screen.store.get()).toMatchObject({ selectedRegion: 204, hasError: false });
  // From here the rows kept by the first connect are what is left; unlike at opening, the error is
  // shown with them.
  loseList();
  expect((await forConnect())[0]).toMatchObject({ id: 201, ip: '' });
  expect(screen.store.get().hasError).toBe(true);
  stored.delete(cacheKey);
  await expect(forConnect()).rejects.toThrow('維護中');
  answerList([]);
  await expect(forConnect()).rejects.toThrow('節點列表為空，無法建立 VPN 連線');
});

test('the support learns of rows that the plan forbids, and of a node that treats mainland traffic', async () => {
  screen.hear({ permissions: { ...DEFAULT_CLIENT_PERMISSIONS, canAccessVless: false } });
  await screen.connect(206);
  expect(fired('treatCn-applied-ui-banner')).toEqual([{ source: 'dashboard', nodeId: 206 }]);
  expect(logged('[ACL] BO returned vless nodes but tier denies — hiding from UI')).toMatchObject([{ vlessNodeCount: 2 }]);
});
