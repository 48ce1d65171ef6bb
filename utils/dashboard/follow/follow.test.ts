import { openDashboard, pass, type OpenDashboard } from '@/tests/fixtures/dashboard';
import { changeAppState } from '@/tests/platform/app-state';
import { stored } from '@/tests/platform/key-value';
import { changeNetwork } from '@/tests/platform/network-state';
import { DEFAULT_CLIENT_PERMISSIONS } from '@/utils/credentials/jwt';
import * as markers from '@/utils/fire-marker';
import { LAST_TICKET_KEY } from '@/utils/member-connection/session/last-ticket';
import type { IpListNode } from '@/utils/nodes/rows';
import * as validation from '@/utils/diagnostics/validation';
import { resetExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { vedo } from '@/utils/tunnel/engine';
import { createDashboard } from '..';
import { fireManualReportUiSnapshot } from '../view/report-snapshot';

jest.mock('@/utils/fire-marker', () => ({ __esModule: true, ...jest.requireActual('@/utils/fire-marker') }));
jest.mock('@/utils/diagnostics/validation', () => ({ __esModule: true, ...jest.requireActual('@/utils/diagnostics/validation') }));

let screen: OpenDashboard;

beforeEach(async () => {
  jest.useFakeTimers();
  screen = await openDashboard();
});
afterEach(() => {
  screen.close();
  changeAppState('active');
  jest.restoreAllMocks();
  jest.useRealTimers();
});

const connect = () => Promise.all([screen.actions.connect.handleStart(), pass(1_000)]);

describe('the engine', () => {
  test('is asked at the start, and a tunnel that outlived the app is taken over', async () => {
    await pass(3_400);
    expect(screen.store.get().isInitialSyncing).toBe(true);
    await pass(200);
    expect(screen.store.get()).toMatchObject({ isInitialSyncing: false, isVpnConnected: false });
    await connect();
    const { phone } = screen;
    screen.close();

    screen = await openDashboard({ phone });
    await pass(2_000);
    expect(screen.store.get()).toMatchObject({ isVpnConnected: true, softValidationState: 'verifying' });
    expect(screen.store.get().trafficTotals.downlinkTotal).toBeGreaterThan(0);
    await pass(15_000);
    expect(screen.store.get()).toMatchObject({ isInitialSyncing: false, softValidationState: 'verified' });
    await Promise.all([screen.actions.close.handleUserDisconnect(), pass(1_000)]);
    expect(screen.engine.state().status).toBe('disconnected');
  });

  test("that outlived the app's process gets its next ticket for the node of the stored one", async () => {
    await pass(4_500);
    screen.service.state.tickets.terms.lifeMs = 60_000;
    screen.actions.switch.handleKeloSelectNode(104);
    await connect();
    const lastTicket = stored.get(LAST_TICKET_KEY) ?? '';
    screen.close();
    resetExitSnapshot();

    screen = await openDashboard({ phone: screen.phone, prepare: () => void stored.set(LAST_TICKET_KEY, lastTicket) });
    await pass(2_000);
    expect([screen.store.get().memberConnectedNodeId, screen.engine.renewWakeAt()]).toEqual([104, null]);
    await pass(70_000);
    expect(screen.engine.state()).toMatchObject({ opens: 2, running: { nodeName: '日本 02' } });
    expect(screen.engine.way()?.carries).toBe(true);
  });

  test.each([
    [60_000, true],
    [80_000, false],
  ])('that is on its way up for %i ms is looked at until it has arrived: %s', async (upAfterMs, isVpnConnected) => {
    await pass(4_500);
    await connect();
    screen.close();
    screen.engine.play('getStatus', { answer: 'connecting' });
    const next = createDashboard();
    next.show();
    screen.close = next.end;
    await pass(upAfterMs);
    screen.engine.reset();
    await pass(2_000);
    expect(next.store.get().isVpnConnected).toBe(isVpnConnected);
  });

  test.each([
    ['a change of network', () => changeNetwork({ type: 'cellular' })],
    ['an expired ticket', () => screen.engine.log(screen.engine.lines.ticketExpired(7))],
  ])('is rebuilt for %s while no screen draws it, and the next one shows its traffic', async (_, cause) => {
    await pass(4_500);
    await connect();
    screen.closeScreen();
    await pass(2_000);
    cause();
    await pass(3_000);
    expect(screen.engine.state().opens).toBe(2);
    screen.openScreen();
    const { downlinkTotal } = screen.store.get().trafficTotals;
    await pass(2_000);
    expect(screen.store.get().trafficTotals.downlinkTotal).toBeGreaterThan(downlinkTotal);
  });

  test('that is down at the start while its service runs is closed once: the system has kept a tunnel', async () => {
    const close = jest.spyOn(vedo(), 'close');
    screen.engine.play('getNativeVpnAliveState', { answer: { isRunning: true, isConnected: false } });
    await pass(4_500);
    screen.actions.follow.handleFocus();
    await pass(4_500);
    expect(close.mock.calls).toEqual([['vpn63_orphan_reap', { skipNetworkResetWhenNoop: true }]]);
  });

  test('that is slow and down at the start gets no close that would end the tunnel which the member opens meanwhile', async () => {
    screen.engine.play('boxClose', { delayMs: 28_000 });
    await pass(5_000);
    await connect();
    await pass(60_000);
    expect([screen.engine.state().status, screen.store.get().isVpnConnected]).toEqual(['connected', true]);
    screen.engine.reset();
  });

  test.each([
    ['says so', () => screen.engine.stopTunnel('revoked'), 4_000],
    ['says so, but answers late', stopAndAnswerLate, 20_000],
    ['says nothing', dieSilently, 34_000],
  ])('that ends the tunnel before the eyes of the member and %s is found out', async (_, end, withinMs) => {
    await pass(4_500);
    await connect();
    end();
    await pass(withinMs);
    expect(screen.store.get()).toMatchObject({ isVpnConnected: false, running: null });
  });

  function stopAndAnswerLate(): void {
    screen.engine.play('getNativeVpnAliveState', { delayMs: 6_000 });
    screen.engine.stopTunnel('revoked');
  }

  function dieSilently(): void {
    screen.engine.play('getNativeVpnAliveState', { answer: {} });
    screen.engine.play('getStatus', { answer: 'disconnected' });
  }

  test("is right in a member's report, whatever the screen shows", async () => {
    await pass(4_500);
    screen.engine.play('getStatus', { answer: 'connected' });
    const fired = jest.spyOn(markers, 'fireMarker');
    await Promise.all([fireManualReportUiSnapshot(), pass(0)]);
    expect(fired).toHaveBeenCalledWith(
      'sprint31-firstmount-ui-state-snapshot',
      expect.objectContaining({
        visible_label: 'Connected',
        ui_is_vpn_connected: false,
        connection_truth_source: 'native_tunnel',
        last_transitions: ['init→InitialSyncing', 'InitialSyncing→Disconnected'].map((cause) => expect.objectContaining({ cause })),
      }),
    );
  });

  test.each([
    ['Connected', 'over a running tunnel', () => pass(4_500).then(connect)],
    ['Disconnected', 'after one that was closed before the engine had answered', () => pass(1_000)],
  ])('is told of anew in the report of a screen that is opened (%s) %s', async (shown, _, live) => {
    await live();
    screen.closeScreen();
    await pass(5_000);
    const fired = jest.spyOn(markers, 'fireMarker');
    screen.openScreen();
    const label = { label: shown, at_ms_since_mount: 0, cause: `init→${shown}` };
    expect(fired).toHaveBeenCalledWith(
      'sprint31-firstmount-ui-state-snapshot',
      expect.objectContaining({
        ...{ trigger: 'mount', last_sync_outcome: 'pending' },
        ...{ time_since_last_transition_ms: 0, last_transitions: [label] },
      }),
    );
  });

  test('that is silent does not hold up the button for ever', async () => {
    screen.engine.play('getStatus', { neverSettles: true });
    screen.close();
    const next = createDashboard();
    next.show();
    screen.close = next.end;
    await pass(4_500);
    expect(next.store.get().isInitialSyncing).toBe(false);
  });

  test.each([
    ['closes it', 'self_heal', 0, true],
    ['begins to close it while it is asked', 'self_heal', 1_000, true],
    // Its open would bring up what another VPN has ended.
    ['only fetches its ticket', 'ticket_refresh', 0, false],
    ['begins to fetch its ticket while it is asked', 'ticket_refresh', 1_000, false],
  ] as const)('is believed after a return to the app; when a rebuild %s (%s, %i ms): %s', async (_, road, afterMs, waits) => {
    const { store, engine, rebuild } = screen;
    const begin = () => {
      const run = rebuild.begin(road);
      if (waits) run.noteEngineCall();
      return run;
    };
    await pass(4_500);
    await connect();
    changeAppState('background');
    engine.stopTunnel('revoked');
    const early = afterMs === 0 ? begin() : null;
    changeAppState('active');
    await pass(afterMs);
    const run = early ?? begin();
    await pass(4_000);
    expect([store.get().isVpnConnected, run.stoppedBy() === null]).toEqual([waits, waits]);
    run.end();
    await pass(0);
    expect(store.get().isVpnConnected).toBe(false);
  });

  test.each([
    ['a stop', true, 'connected'],
    ['a connect', false, 'disconnected'],
  ])('is not believed when its answer is older than %s', async (_, wasUp, answer) => {
    const { store, engine, actions } = screen;
    await pass(4_500);
    if (wasUp) await connect();
    engine.playNext('getStatus', { delayMs: 1_500, answer });
    void actions.follow.syncConnectionState();
    if (wasUp) void actions.close.handleStop();
    else await connect();
    await pass(2_000);
    expect(store.get().isVpnConnected).toBe(!wasUp);
  });

  test('is left alone once the sign-in has ended', async () => {
    await pass(1_000);
    screen.close();
    const listen = jest.spyOn(vedo(), 'setStatusCallback');
    await pass(4_500);
    expect(listen).not.toHaveBeenCalled();
  });

  test('keeps a tunnel whose traffic cannot be shown, and the member hears of it once', async () => {
    const { actions, toasts, store } = screen;
    await pass(4_500);
    await connect();
    const found = { status: 'unverified', reason: 'unexpected-exit-ip', ip: null, rawIp: null, throughput: null } as const;
    jest.spyOn(validation, 'validateVpnDataPlaneSoft').mockResolvedValue(found);
    for (let check = 0; check < 7; check++) {
      actions.follow.handleFocus();
      await pass(0);
    }
    expect(toasts).toEqual(['VPN 连接速度较慢，可考虑切换节点']);
    expect(store.get()).toMatchObject({ isVpnConnected: true, softValidationState: 'unverified' });
  });
});

test('an address that the young tunnel did not tell is asked for again, until the tunnel goes', async () => {
  const refetchOnce = jest.fn();
  const read = async (isLoading: boolean) => {
    screen.hear({ publicIp: { ...screen.inputs.get().publicIp, isLoading, error: !isLoading, refetchOnce } });
    await pass(0);
  };
  await pass(4_500);
  await connect();
  jest.spyOn(vedo(), 'getLastMainPoolAvailableAtMs').mockReturnValue(0);
  await read(false);
  await pass(60_000);
  expect(refetchOnce).toHaveBeenCalledTimes(1);
  await read(true);
  await read(false);
  await pass(5_000);
  expect(refetchOnce).toHaveBeenCalledTimes(2);
  await read(true);
  await read(false);
  await Promise.all([screen.actions.close.handleStop(), pass(60_000)]);
  expect(refetchOnce).toHaveBeenCalledTimes(2);
});

test('an address that a tunnel from before the start did not tell is asked for again too', async () => {
  await pass(4_500);
  await connect();
  const { phone } = screen;
  screen.close();
  screen = await openDashboard({ phone });
  await pass(5_000);
  const refetchOnce = jest.fn();
  screen.hear({ publicIp: { ...screen.inputs.get().publicIp, isLoading: false, error: true, refetchOnce } });
  await pass(60_000);
  expect(refetchOnce).toHaveBeenCalledTimes(1);
});

test("the backend's rows tell the check what to expect", async () => {
  const { actions, store } = screen;
  await pass(4_500);
  await connect();
  const check = jest.spyOn(validation, 'validateVpnDataPlaneSoft').mockRejectedValue(new Error('no answer'));
  const row = { id: 5, ip: '203.0.113.5', name: '香港', nodeType: 'sk6', config: '{"treatCn":true}' } as IpListNode;
  screen.hear({ permissions: { ...DEFAULT_CLIENT_PERMISSIONS, canAccessVless: false } });
  store.set({ ipList: [row, { ...row, id: 6, nodeType: 'vless' }], selectedRegion: 5 });
  actions.follow.handleFocus();
  await pass(0);
  expect(check).toHaveBeenCalledWith(null, ['203.0.113.5'], { softValidationSkip: false });
  expect(store.get()).toMatchObject({ connectedRegion: 5, connectedNodeName: '香港' });
});
