/*
 * Drives the flow and its view together, with the alert, the markers and the isolated runner
 * mocked, while availability, state and texts do their real work. `open` builds one host for both
 * sides, and `start` leaves a run pending until the function it returns is called, so a test can
 * look at the card in between. Expectations are read from the view and from the recorded marker
 * calls.
 */
import { VEdo } from '@/libs/vedo';
import { showAlert } from '@/platform/alert';
import { fired } from '@/tests/fixtures/fired-markers';
import { runIsolatedDiagnosticTest, type IsolatedTestResult } from '@/utils/diagnostics/isolated-test';
import { provideEngine, type DiagnosticProtocolId } from '@/utils/tunnel/engine';
import { createProtocolTest, describeProtocolTest, type ProtocolTestHost } from '.';

// Jest lifts these calls above the imports, so the flow too receives the mocked modules.
jest.mock('@/platform/alert');
jest.mock('@/utils/fire-marker');
jest.mock('@/utils/diagnostics/isolated-test');

/**
 * In display order, as the rows come out of the view.
 */
const ALL = ['sk6-direct', 'vless-reality', 'trojan', 'hysteria2', 'vless-fb'];
const runner = jest.mocked(runIsolatedDiagnosticTest);
/**
 * `setImmediate` fires after the queued promise callbacks, so a chain of already resolved promises
 * has run through, whatever its length.
 */
const settle = () => new Promise((done) => setImmediate(done));

function open(first: Partial<ProtocolTestHost> = {}) {
  const onReconnect = jest.fn();
  let host: ProtocolTestHost = {
    ...{ nodeId: 7, nodeName: null, buildBaseConfig: async () => '{}', isVpnBusy: false, onReconnect },
    ...first,
  };
  const flow = createProtocolTest(host);
  const view = () => describeProtocolTest(flow.store.get(), host);
  return {
    flow,
    view,
    onReconnect,
    row: (id: DiagnosticProtocolId) => view().rows.find((row) => row.id === id),
    testable: () => view().rows.flatMap(({ id, canTest }) => (canTest ? [id] : [])),
    // Replaces the local host and the flow's in one step; otherwise the view would describe
    // another host than the one the flow acts on.
    change: (change: Partial<ProtocolTestHost>) => flow.follow((host = { ...host, ...change })),
    /** Taps the button, and gives the way to end the run that this started. */
    async start(protocol: DiagnosticProtocolId) {
      // Stays a no-op when the flow refuses the tap, so ending a run that never began does no
      // harm.
      let end: (result: IsolatedTestResult) => void = () => undefined;
      runner.mockImplementation(() => new Promise((resolve) => (end = resolve)));
      // Not awaited, because this promise settles only after the run is ended by the function
      // returned below.
      void flow.test(protocol);
      await settle();
      return (result: Partial<IsolatedTestResult> = {}) => {
        end({ protocol, ok: true, startedAt: 0, elapsedMs: 0, siteResults: [], ...result });
        return settle();
      };
    },
  };
}

beforeEach(() => {
  // Clears recorded calls but keeps implementations, which is why the alert's answer is set anew:
  // one test below changes it to null.
  jest.clearAllMocks();
  jest.mocked(showAlert).mockResolvedValue('confirmed');
  provideEngine(new VEdo());
});

describe('what the node offers', () => {
  const request = (fields: object) => JSON.stringify({ kind: 'request', ...fields });
  const profile = { outbounds: [{ type: 'trojan', tag: 'a' }] };
  // Holds a type that is not offered, a null and a duplicate. The expected list keeps the order of
  // first appearance, hysteria2 before vless-reality, and names each once.
  const ps = [{ type: 'hysteria2' }, { type: 'anytls' }, null, { type: 'vless-reality' }, { type: 'hysteria2' }];

  // A null in the last column means that the configuration does not tell, reported as a count of
  // -1, while an empty list is a real answer with count 0. The request rows also show that
  // `workers` count only for a pool, and that a `kind` takes precedence over `outbounds`.
  test.each<[string, unknown, string[] | null]>([
    ['parsed-config', profile, ['trojan']],
    ['built-config', JSON.stringify(profile), ['trojan']],
    ['request', request({ mode: 'node', ps, workers: [{}] }), ['sk6-direct', 'hysteria2', 'vless-reality']],
    ['request', request({ vw: [{}], ...profile }), ['sk6-direct', 'vless-fb']],
    ['request', request({ mode: 'vlessPool', workers: [{}], ps }), ['vless-fb']],
    ['request', request({ nodeType: 'vless', vw: [{}] }), ['vless-fb']],
    ['request', request({ mode: 'vlessPool', workers: [] }), []],
    ['unknown-string', '{}', ['sk6-direct']],
    ['unknown-string', '[]', null],
    ['unparseable-string', '<html>', null],
    ['non-string-non-object', 3, null],
  ])('%s %j', async (shape, base, offered) => {
    const { flow, testable } = open();
    flow.resolveAvailability({ nodeId: 7, buildBaseConfig: async () => base });
    await settle();
    // Filtered from `ALL` because rows keep the display order, whereas the marker lists protocols
    // in the order in which they were found. With null all five remain.
    expect(testable()).toEqual(ALL.filter((id) => offered?.includes(id) ?? true));
    expect(fired('sprint32-isolated-availability-resolved')).toMatchObject([
      { payload_shape: shape, resolved_count: offered?.length ?? -1, resolved_set: offered?.join(',') ?? 'null' },
    ]);
  });

  test('neither an earlier node nor a late or failed answer disables anything', async () => {
    const { flow, testable } = open();
    // A pool without workers yields an empty list, which would disable every row if it were
    // wrongly kept.
    const nothing = { nodeId: 7, buildBaseConfig: async () => request({ mode: 'vlessPool' }) };
    const stop = flow.resolveAvailability(nothing);
    await settle();
    stop();
    // Stopped in the same turn, before its configuration resolves, so this is the late answer; the
    // one above had already been stored.
    flow.resolveAvailability(nothing)();
    flow.resolveAvailability({ nodeId: 8, buildBaseConfig: () => Promise.reject(new Error('offline')) });
    await settle();
    expect(testable()).toEqual(ALL);
  });
});

test.each([{ nodeId: null }, { nodeId: 0 }, { buildBaseConfig: null }])('nothing starts with %j', async (host) => {
  const { start, testable } = open(host);
  await start('trojan');
  expect([testable(), runner.mock.calls]).toEqual([[], []]);
});

test('one test runs at a time, and each protocol counts with its last one', async () => {
  const { start, view, row, testable, change } = open({ nodeName: '日本 01' });
  const end = await start('trojan');
  // Refused because trojan is still running, hence the single runner call expected next.
  await start('hysteria2');
  expect(runner.mock.calls).toMatchObject([[{ protocol: 'trojan', nodeId: 7, nodeName: '日本 01' }]]);
  runner.mock.calls[0]?.[0].onProgress?.('probing');
  expect([row('trojan')?.phase, testable(), view().showsRestoreHint]).toEqual(['探測網站...', [], false]);

  await end({ ok: false });
  // The result is ok and yet has a reason: the protocol counts as passed, while the row still
  // tells that the cleanup failed. With trojan failed before, that makes 1 of 2.
  await (await start('hysteria2'))({ reason: 'restore-failed' });
  expect(view()).toMatchObject({ summary: '1/2 通過', showsRestoreHint: true, showsReconnect: false });
  expect(row('hysteria2')).toMatchObject({ phase: null, reason: '測試未完成: 測試完成但清除配置失敗' });

  // The new run replaces trojan's failed one and is not finished, so only hysteria2 counts: 1 of
  // 1. Once it succeeds the summary is 2 of 2.
  const endAgain = await start('trojan');
  expect(view()).toMatchObject({ summary: '1/1 通過', showsRestoreHint: false });
  await endAgain();
  expect([view().summary, testable()]).toEqual(['2/2 通過', ALL]);
  change({ isVpnBusy: true });
  expect(testable()).toEqual([]);
  // The host was never connected, so there was nothing to interrupt and no question to ask.
  expect(showAlert).not.toHaveBeenCalled();
});

// The same detail reads differently under two reasons, since only the first has a text for it.
// `constructor` is a name that plain objects inherit; it must fall back to the reason's text like
// any unknown detail.
test.each([
  ['isolation-build-failed', 'no-matching-outbound', '此節點未配置此協議'],
  ['config-resolve-failed', 'no-matching-outbound', '無法建立單協議測試設定'],
  ['base-config-build-failed', 'diagnostic-not-logged-in', '請先登入'],
  ['base-config-build-failed', 'constructor', '無法建立連線票證,請稍後再試'],
] as const)('%s with %s reads %s', async (reason, reasonDetail, text) => {
  const { start, row } = open();
  await (await start('trojan'))({ ok: false, reason, reasonDetail });
  expect(row('trojan')?.reason).toBe(`測試未完成: ${text}`);
});

describe('while connected', () => {
  test('a double tap asks once, and a dismissed question starts nothing', async () => {
    const { flow, view, change } = open({ isVpnConnected: true });
    jest.mocked(showAlert).mockResolvedValue(null);
    // Both calls are made before the alert answers, so the second meets the open question and
    // returns.
    await Promise.all([flow.test('trojan'), flow.test('trojan')]);
    // The view hides the offer while connected; going down first makes the last expectation prove
    // that no offer was made.
    change({ isVpnConnected: false });
    expect(fired('vpn575-diagnostic-confirm').map(({ action }) => action)).toEqual(['shown', 'cancelled']);
    expect([runner.mock.calls, view().showsReconnect]).toEqual([[], false]);
  });

  test('the offer to reconnect waits for rest, outlasts further tests, and is taken once', async () => {
    const { flow, start, view, change, onReconnect } = open({ isVpnConnected: true });
    const end = await start('trojan');
    // What the page shows of the test's own tunnel is no return of the member's.
    [false, true].forEach((isVpnConnected) => change({ isVpnConnected }));
    // The changes during the run were not counted as break and return, so the offer still stands.
    // It is hidden only because the host says it is connected.
    await end();
    expect(view().showsReconnect).toBe(false);
    // This is the break that counts, though a busy VPN keeps the button hidden.
    change({ isVpnConnected: false, isVpnBusy: true });
    expect(view().showsReconnect).toBe(false);
    change({ isVpnBusy: false });
    // Started without a connection, so it neither asks nor makes a new offer; the earlier one is
    // merely hidden during the run.
    const endNext = await start('hysteria2');
    expect(view().showsReconnect).toBe(false);
    await endNext();
    expect(view().showsReconnect).toBe(true);

    flow.reconnect();
    // The first call has already withdrawn the offer, so the host is not called again.
    flow.reconnect();
    expect([onReconnect.mock.calls.length, view().showsReconnect]).toEqual([1, false]);
  });

  test('the offer is gone once the member has connected by another way', async () => {
    const { start, view, change } = open({ isVpnConnected: true });
    const end = await start('trojan');
    // Goes down during the run, so the break is noted only when the run ends.
    change({ isVpnConnected: false });
    await end();
    expect(view().showsReconnect).toBe(true);
    // The return ends the offer, and going down again does not revive it.
    [true, false].forEach((isVpnConnected) => change({ isVpnConnected }));
    expect(view().showsReconnect).toBe(false);
  });
});
