/*
 * Switches rows on a whole dashboard whose tunnel already runs on FIRST_ROW, with engine and
 * service played by fixtures. A switch takes two steps, pick and press, except on the branded
 * pages, where one tap does both. The outcome is read from the toasts, the phases of the progress
 * marker and the row that the tunnel ends up on. Several tests cut in at a moment counted from the
 * press, which includes the button's own wait.
 */
import {
  FIRST_ROW,
  logged,
  MINUTE,
  moveTo,
  openPlainDashboard,
  pass,
  type PlainDashboard,
} from '@/tests/fixtures/plain-dashboard';
import { fired } from '@/tests/fixtures/fired-markers';
import { ROUTES } from '@/tools/service/plain';
import { auth } from '@/utils/account/auth';
import { connectionManager } from '@/utils/connection-manager';
import { reportLogs } from '@/utils/logs/report';
import { MERGED_VLESS_ID } from '@/utils/nodes/rows';
import { reconnectManager } from '@/utils/reconnect-manager';
import { checkVersion } from '@/utils/version-check';
import { closeForQuota } from '../../plan/teardown';

// Never answers: nothing may wait for it.
jest.mock('@/utils/version-check', () => ({
  ...jest.requireActual('@/utils/version-check'),
  checkVersion: jest.fn(() => new Promise(() => undefined)),
}));

const BUSY = 'VPN 操作进行中，请稍候';
const KEPT = '已暂存候选节点，按下方「切换节点」后会短暂断线并重新连接';
const SWITCH_FAILED = '节点切换失败，请稍后重试或改选其它节点';

let screen: PlainDashboard;

/**
 * Picking waits for the engine's status, so the candidate is set only after this turn.
 */
const pick = (regionId: number) => Promise.all([screen.actions.legacy.switchRegion(regionId), pass(0)]);
const press = () => screen.actions.legacy.confirmPendingSwitchDebounced();
const phases = () => fired('sprint30-switch-progress-shown').map(({ phase }) => phase);
const candidate = () => screen.store.get().pendingSwitchRegion;

async function switchTo(regionId: number, ms = 3_000): Promise<void> {
  // A press without a candidate does nothing, so the pick has to be over first. 350 of the
  // milliseconds then go to the button's wait.
  await pick(regionId);
  press();
  await pass(ms);
}

beforeEach(async () => {
  screen = await openPlainDashboard();
  await screen.connect();
  // Forgets the calls of the first connect; what the mocks do stays.
  jest.clearAllMocks();
});
afterEach(() => screen.leave());

test('a pick under a tunnel only names the candidate, also when the screen has missed the tunnel', async () => {
  // Only the screen's flag is wrong: the engine still answers 'connected', and switchRegion goes
  // by either.
  screen.store.set({ isVpnConnected: false });
  await pick(203);
  expect(candidate()).toBe(203);
  // Picking the tunnel's own row takes the candidate back, and the press then finds none.
  await pick(FIRST_ROW);
  press();
  await pass(3_000);
  expect([candidate(), screen.toasts, phases()]).toEqual([null, [KEPT], []]);
  screen.expectUpOn(FIRST_ROW);
});

test('a candidate goes when the tunnel has come to it by itself', async () => {
  await pick(202);
  screen.engine.aliveBeat('no-mtu');
  screen.engine.killNodes(screen.plain.nodes.withId(FIRST_ROW).ip);
  moveTo('cellular');
  await pass(MINUTE);
  screen.expectUpOn(202);
  expect(candidate()).toBeNull();
});

test('quick presses make one switch, during which picks and syncs stand back', async () => {
  const { engine, actions } = screen;
  engine.conditions({ openMs: 2_000 });
  await switchTo(MERGED_VLESS_ID, 200);
  // 200 ms after the first press its wait still runs. By the pick at 1,200 the switch has begun,
  // and the opening takes 2 seconds, so pick and focus both fall into it.
  press();
  await pass(1_000);
  await pick(203);
  actions.follow.handleFocus();
  await pass(3_000);
  screen.expectUpOn(MERGED_VLESS_ID);
  expect(screen.toasts).toEqual([KEPT, '正在切換到「海外加速」，VPN 會短暫斷線，請稍候', BUSY, '已切換到「海外加速」']);
  expect([candidate(), phases(), engine.state().opens]).toEqual([null, ['started', 'completed'], 2]);
  expect(logged('syncConnectionState: skipped (node switch in-flight)')).toHaveLength(1);
  expect(checkVersion).toHaveBeenCalledTimes(1);
  await pass(10_000);
  expect(screen.store.get().softValidationState).toBe('verified');
});

test.each([
  ['slow', { delayMs: 1_000 }],
  ['lost', { transport: 'stall' }],
] as const)("a %s report of the old tunnel's end neither frees the new place nor holds up the switch", async (_, fault) => {
  screen.service.faults.set(ROUTES.disconnect, fault);
  await switchTo(203, 4_000);
  screen.expectUpOn(203);
});

// A refusal makes startVpnForRegion return false, which ends as 'aborted' without a toast; a
// failing engine throws past that, and the end stays 'failed'.
test.each<[string, () => unknown, string, boolean]>([
  ['is refused', () => (screen.user.maxDevices = 0), 'aborted', false],
  ['fails', () => screen.engine.play('boxOpen', { fails: 'sing_box_dial_error' }), 'failed', true],
])('a switch whose connect %s leaves neither tunnel nor candidate', async (_, arrange, phase, isTold) => {
  arrange();
  await switchTo(203);
  screen.expectDown();
  expect([phases(), candidate(), screen.toasts.slice(2)]).toEqual([['started', phase], null, isTold ? [SWITCH_FAILED] : []]);
  const statuses = jest.mocked(reportLogs).mock.calls.map(([, details]) => details?.vpnStatus);
  expect(statuses.includes('switch_failed:android')).toBe(isTold);
});

test('a switch whose close fails leaves the old tunnel shown', async () => {
  // The close fails before move gets to the connect, so the old tunnel is left.
  screen.engine.playNext('boxClose', { answer: { stage: 'fail_closed' } });
  await switchTo(203);
  expect([phases(), screen.toasts.at(-1), screen.presentOn()]).toEqual([['started', 'failed'], SWITCH_FAILED, [FIRST_ROW]]);
  expect(screen.store.get()).toMatchObject({ isVpnConnected: true, connectedRegion: FIRST_ROW, running: null });
});

describe('a switch away from a node that a reconnect still tries', () => {
  beforeEach(async () => {
    screen.engine.aliveBeat('no-mtu');
    screen.engine.killNodes(screen.plain.nodes.withId(FIRST_ROW).ip);
    // The opening outlasts the 4 seconds below, so the reconnect still holds the lock when the
    // switch begins.
    screen.engine.play('boxOpen', { delayMs: 6_000 });
    void reconnectManager.requestDnsDeathReconnect();
    await pass(4_000);
    expect(connectionManager.isSwitchInFlight()).toBe(true);
    await switchTo(203);
  });

  test('waits for the engine and then goes on', async () => {
    await pass(15_000);
    screen.expectUpOn(203);
    expect(phases()).toEqual(['started', 'completed']);
  });

  test('is not made after a sign-out', async () => {
    // A stopped run ends the wait for the lock, and no connect follows.
    await Promise.all([auth.signOut(), pass(30_000)]);
    screen.expectDown();
    expect(phases()).toEqual(['started', 'aborted']);
  });
});

// At 100 ms the button's 350 are still running, and endWait drops the press. At 400 the switch is
// some 50 ms old, and move looks for a stop once the close is over.
test.each<[string, number, () => Promise<void>]>([
  ['a stop while presses are waited out', 100, () => screen.actions.close.handleStop()],
  ['the end of the allowance while presses are waited out', 100, async () => closeForQuota(screen)],
  ['the end of the allowance during its close', 400, async () => closeForQuota(screen)],
  ['a sign-out during its close', 400, () => auth.signOut()],
])('%s is not undone by the switch', async (_, afterMs, end) => {
  await switchTo(203, afterMs);
  await Promise.all([end(), pass(10_000)]);
  screen.expectDown();
  // The one ticket is that of the first connect.
  expect([screen.asked(ROUTES.ticket), screen.store.get().switchDebouncing]).toEqual([1, false]);
  expect(logged('VPN 連接開始')).toEqual([]);
});

describe('on the branded pages', () => {
  function measure(latencies: Record<number, number | null>): void {
    const readings = Object.entries(latencies).map(([id, latency]) => [id, { latency, measuring: false }]);
    screen.hear({ latencies: { ...screen.inputs.get().latencies, latencyMap: Object.fromEntries(readings) } });
  }
  const smart = () => Promise.all([screen.actions.legacy.selectBestRow(), pass(3_000)]);

  test('a tap on another row moves the tunnel at once', async () => {
    // The first tap is on the tunnel's own row and does nothing. The second begins its run before
    // it waits for anything, so the third already meets a busy dashboard.
    for (const row of [FIRST_ROW, 203, 204]) void screen.actions.legacy.selectRow(row);
    await pass(3_000);
    screen.expectUpOn(203);
    expect([screen.toasts[1], phases().length, screen.store.get().userPickedRegion]).toEqual([BUSY, 2, true]);
  });

  test('the smart choice takes the nearest measured row', async () => {
    await smart();
    // Equal readings go to the lower id, here 201, where the tunnel runs; the row without a
    // reading is passed over.
    measure({ 201: 30, 202: null, 203: 30 });
    await smart();
    expect(screen.toasts).toEqual(['延迟测量中，请稍候', '已是最佳节点']);
    measure({ 201: 30, 203: 10 });
    await smart();
    screen.expectUpOn(203);

    await Promise.all([screen.actions.close.handleStop(), pass(1_000)]);
    measure({ 204: 5 });
    // With the tunnel down, the choice only sets the row for the next connect.
    await smart();
    expect([screen.store.get().selectedRegion, screen.toasts.at(-1)]).toEqual([204, '已选择最佳节点']);
    screen.expectDown();
  });
});
