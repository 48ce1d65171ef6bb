import { runtimeConfig } from '@/platform/simulated/box';
import { fired } from '@/tests/fixtures/fired-markers';
import { playService, type PlayedService } from '@/tests/fixtures/played-service';
import { changeAppState } from '@/tests/platform/app-state';
import { native } from '@/tests/platform/native-modules';
import { logApp } from '@/utils/logger';
import { isVpnLikelyAliveSync, triggerCronetProbeOnce } from '@/utils/probes/native';
import { PROBE_SITES, type ContentPlaneProbeArgs } from '@/utils/probes/records';
import { cancelVpnProbes } from '@/utils/probes/scope';
import { acquireConnectionSwitchState, releaseConnectionSwitchState } from '@/utils/tunnel/connection-switch';
import { createContentProbe } from '../content-probe';
import { measure, type Measurements } from '../measure';

jest.mock('../measure');
jest.mock('../follow-ups');
jest.mock('../report');
jest.mock('@/utils/probes/native');
jest.mock('@/utils/probes/reach');
jest.mock('@/utils/fire-marker');
jest.mock('@/utils/logger');
let mockStatus = 'connected';
jest.mock('@/utils/tunnel/engine', () => ({
  vedo: () => ({
    getStatus: async () => mockStatus,
    getVlessFbGoogleVideoRouteExperimentFlag: () => true,
    recordRenderOutcome: () => undefined,
  }),
}));

const RUN_MS = 10_000;
const NOTHING_FOUND = { sites: [], delivery: [], throughput: {} } as unknown as Measurements;
const fullRun = jest.mocked(measure);
let service: PlayedService;
let probe: ReturnType<typeof createContentProbe>;

const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);
const ask = (trigger: ContentPlaneProbeArgs['trigger'], nodeId = 1) =>
  probe.probeContentPlane({ nodeId, protocol: 'sk6', trigger });
const runs = () => fullRun.mock.calls.map(([{ trigger, nodeId }]) => `${trigger} ${nodeId}`);
const reasons = () => fired('sprint39-coldstart-probe-fired').map((marker) => marker['dropped_reason']);
const logged = (part: string) => jest.mocked(logApp).mock.calls.filter(([, message]) => message.includes(part));

async function leaveFor(ms: number): Promise<void> {
  changeAppState('background');
  await pass(ms);
  changeAppState('active');
  await pass(100);
}

beforeEach(() => {
  jest.useFakeTimers();
  jest.clearAllMocks();
  mockStatus = 'connected';
  service = playService();
  native.box = { rc: runtimeConfig({}) };
  jest.mocked(isVpnLikelyAliveSync).mockReturnValue(true);
  fullRun.mockImplementation(async () => {
    await new Promise((resolve) => setTimeout(resolve, RUN_MS));
    return NOTHING_FOUND;
  });
  probe = createContentProbe();
});
afterEach(async () => {
  releaseConnectionSwitchState(acquireConnectionSwitchState());
  cancelVpnProbes();
  changeAppState('active');
  await jest.runAllTimersAsync();
  jest.useRealTimers();
});

test('a connect is probed 5 s later, once, and the native probes follow its run', async () => {
  await ask('first-connect');
  await pass(4999);
  await Promise.all([ask('manual', 2), ask('manual', 0), ask('manual', NaN)]);
  expect([runs(), probe.getLastProbeArgs()?.nodeId]).toEqual([[], 2]);

  await pass(1);
  const joined = jest.fn();
  void ask('manual').then(joined);
  await pass(RUN_MS - 1);
  expect([joined.mock.calls, jest.mocked(triggerCronetProbeOnce).mock.calls]).toEqual([[], []]);
  await pass(1);
  expect([joined.mock.calls.length, runs(), reasons()]).toEqual([1, ['first-connect 1'], ['debounce', 'fired']]);
  expect(fullRun.mock.calls[0]?.[0].vlessFbGoogleVideoRouteExperiment).toBe(true);
  expect(triggerCronetProbeOnce).toHaveBeenCalledTimes(1);
});

test('within a minute of a run a connect is not probed, but a manual request is', async () => {
  void ask('manual', 1);
  await pass(RUN_MS);
  void ask('manual', 2);
  await pass(59_999);
  await ask('first-connect', 3);
  await pass(1);
  await ask('first-connect', 4);
  await pass(5000);
  expect(runs()).toEqual(['manual 1', 'manual 2', 'first-connect 4']);
});

test('a run that fails is logged and frees its slot', async () => {
  fullRun.mockRejectedValueOnce(new Error('broken'));
  await ask('manual');
  void ask('manual');
  await pass(0);
  expect([logged('runProbe failed')[0]?.[2], runs().length]).toEqual([{ nodeId: 1, error: 'broken' }, 2]);
});

test('the end of the tunnel drops the waiting probe, the native probes and the request', async () => {
  await ask('first-connect', 1);
  cancelVpnProbes();
  await ask('first-connect', 2);
  await pass(5000);
  cancelVpnProbes();
  await leaveFor(600_000);
  expect([runs(), probe.getLastProbeArgs(), service.requests]).toEqual([['first-connect 2'], null, []]);
  expect(triggerCronetProbeOnce).not.toHaveBeenCalled();
});

test('of the requests during a switch the last is probed after it, unthrottled', async () => {
  void ask('manual', 1);
  await pass(0);
  const token = acquireConnectionSwitchState();
  await Promise.all([ask('first-connect', 2), ask('first-connect', 3)]);
  await pass(6000);
  releaseConnectionSwitchState(token);
  // The first run ends meanwhile, and the slot is no longer its to free.
  await pass(4500);
  await ask('manual', 4);
  await pass(500);
  expect(runs()).toEqual(['manual 1', 'first-connect 3']);
});

test.each([
  ['leaves the old tunnel up gives its request back, until that tunnel goes too', 'connected', 1],
  ['leaves the engine silent does so too', 'unknown', 1],
  ['leaves no tunnel brings no request back', 'disconnected', undefined],
])('a switch that %s', async (_, status, nodeId) => {
  await ask('first-connect');
  const token = acquireConnectionSwitchState();
  await pass(5000);
  cancelVpnProbes();
  mockStatus = status;
  releaseConnectionSwitchState(token);
  await pass(0);
  expect([runs(), probe.getLastProbeArgs()?.nodeId]).toEqual([[], nodeId]);
  cancelVpnProbes();
  expect(probe.getLastProbeArgs()).toBeNull();
});

test('a request during a switch goes with its tunnel', async () => {
  const token = acquireConnectionSwitchState();
  await ask('first-connect');
  cancelVpnProbes();
  releaseConnectionSwitchState(token);
  await pass(5000);
  expect([runs(), probe.getLastProbeArgs()]).toEqual([[], null]);
});

test('a tunnel that took the place of another is measured on the next return to the screen', async () => {
  void ask('manual', 1);
  await pass(RUN_MS);
  cancelVpnProbes();
  probe.noteReopenedTunnel({ nodeId: 2, protocol: 'sk6' });
  await leaveFor(300_000);
  expect(logged('lite summary')).toMatchObject([[expect.anything(), expect.anything(), { nodeId: 2 }]]);
  cancelVpnProbes();
  expect(probe.getLastProbeArgs()).toBeNull();
});

test('leaving the screen during the wait starts the run at once', async () => {
  await ask('first-connect');
  await pass(2000);
  changeAppState('background');
  expect(reasons()).toEqual(['debounce', 'background_abort', 'rescheduled']);
  await pass(60_000);
  expect(runs()).toEqual(['first-connect 1']);
});

test('no light probe starts beside such a run, however long it is held up', async () => {
  fullRun.mockReturnValueOnce(new Promise(() => undefined));
  await ask('first-connect');
  await leaveFor(300_000);
  expect([runs(), service.requests]).toEqual([['first-connect 1'], []]);
});

test.each([
  [8000, []],
  [8001, ['frozen_timeout_missed']],
])('when the tunnel was not ready then, a return after %i ms makes up for the run', async (awayMs, missed) => {
  jest.mocked(isVpnLikelyAliveSync).mockReturnValue(false);
  await ask('first-connect');
  await leaveFor(awayMs);
  expect([runs(), reasons()]).toEqual([['manual 1'], ['debounce', 'background_abort', ...missed]]);
});

test.each([
  { brand: 'veltrane', leavesAt: 20_000, backAt: 299_999, probe: 'none', lines: ['a1_throttled'] },
  { brand: 'veltrane', leavesAt: 20_000, backAt: 300_000, probe: 'light', lines: [] },
  { brand: 'veltrane', leavesAt: 1000, backAt: 2000, probe: 'none', lines: ['a1_throttled', 'recover_as_lite'] },
  { brand: 'veltrane', leavesAt: 1000, backAt: 300_000, probe: 'light', lines: ['recover_as_lite'] },
  { brand: 'other', leavesAt: 20_000, backAt: 59_999, probe: 'none', lines: ['a1_throttled'] },
  { brand: 'other', leavesAt: 20_000, backAt: 60_000, probe: 'full', lines: [] },
  { brand: 'other', leavesAt: 1000, backAt: 2000, probe: 'full', lines: ['a1_recover'] },
])('$brand, away from $leavesAt to $backAt ms after the start of a run: $probe', async (row) => {
  native.box = { rc: runtimeConfig({ b: row.brand }) };
  void ask('manual');
  await pass(row.leavesAt);
  changeAppState('inactive');
  await leaveFor(row.backAt - row.leavesAt);

  expect(runs()).toHaveLength(row.probe === 'full' ? 2 : 1);
  const light = row.probe === 'light' ? [{ pass: 4, total: 4 }] : [];
  expect(logged('lite summary').map(([, , data]) => data)).toMatchObject(light);
  expect(logged('[VPN6').map(([, message]) => message.split(' ').at(-1))).toEqual(row.lines);
});

test('a run that ends does not hide a newer one, which is interrupted', async () => {
  native.box = { rc: runtimeConfig({ b: 'other' }) };
  void probe.runContentPlaneProbe({ nodeId: 1, protocol: 'sk6', trigger: 'manual' });
  await pass(1000);
  void ask('manual');
  await pass(RUN_MS - 1000);
  await leaveFor(100);
  expect(logged('a1_recover')).toHaveLength(1);
});

test('a light probe counts for the throttle, and tells nothing of a tunnel that has gone', async () => {
  void ask('manual');
  await leaveFor(300_000);
  await leaveFor(299_000);
  expect(service.received(PROBE_SITES.forum.url)).toHaveLength(1);

  service.faults.set(PROBE_SITES.forum.url, { transport: 'stall' });
  await leaveFor(1000);
  cancelVpnProbes();
  await pass(15_000);
  expect([service.aborted(PROBE_SITES.forum.url).length, logged('lite summary').length]).toEqual([1, 1]);
});
