import { openDashboard, pass, type OpenDashboard } from '@/tests/fixtures/dashboard';
import { makeJwt } from '@/tests/fixtures/jwt';
import type { PlayedService } from '@/tests/fixtures/played-service';
import { changeNetwork } from '@/tests/platform/network-state';
import type { Fault } from '@/tools/service/faults';
import { NODES_ROUTE as NODES } from '@/tools/service/nodes';

let screen: OpenDashboard;

beforeEach(async () => {
  jest.useFakeTimers();
  screen = await openDashboard();
});
afterEach(() => {
  screen.close();
  jest.restoreAllMocks();
  jest.useRealTimers();
});

const connect = () => Promise.all([screen.actions.connect.handleStart(), pass(1_000)]);

describe('the node list', () => {
  test('is waited for by a smart choice, which gives way to a node that is picked after it', async () => {
    await Promise.all([screen.actions.switch.handleKeloSmartSelect(), pass(1_000)]);
    expect(screen.toasts).toEqual(['已选择最佳节点']);
    void screen.actions.switch.handleKeloSmartSelect();
    screen.actions.switch.handleKeloSelectNode(104);
    await pass(1_000);
    expect(screen.store.get().choice).toEqual({ nodeId: 104, by: 'member' });
  });

  test.each<[string, Fault, boolean]>([
    ['failed', { status: 503, body: 'down' }, true],
    ['came empty', { body: { code: 0, data: { nodes: [] } } }, false],
  ])('that %s is loaded again by a tap on connect, which then connects', async (_, fault, hasError) => {
    screen.close();
    screen = await openDashboard({ prepare: ({ faults }) => void faults.set(NODES, fault) });
    const { actions, service, toasts, store } = screen;
    await pass(20_000);
    expect(store.get()).toMatchObject({ hasError, isLoading: false, memberNodes: [] });
    service.faults.clear();
    actions.connect.handleKeloConnect();
    actions.connect.handleKeloConnect();
    await pass(2_000);
    expect([store.get().memberNodes.length, store.get().isVpnConnected, toasts]).toEqual([14, true, []]);
  });

  test('that failed without a network is loaded again as soon as there is one', async () => {
    screen.close();
    changeNetwork({ isConnected: false });
    screen = await openDashboard({ prepare: ({ faults }) => void faults.set('/*', { transport: 'refused' }) });
    await pass(20_000);
    expect(screen.store.get()).toMatchObject({ isOnline: false, hasError: true });
    screen.service.faults.clear();
    changeNetwork({ isConnected: true });
    await pass(1_000);
    expect(screen.store.get()).toMatchObject({ hasError: false, memberNodes: { length: 14 } });
  });

  test.each([true, false])('that failed at the start is loaded again by itself, with a tunnel up: %s', async (isVpnConnected) => {
    await pass(4_500);
    if (isVpnConnected) await connect();
    const { phone } = screen;
    screen.close();
    const prepare = ({ faults }: PlayedService) => void faults.set(NODES, { status: 503, body: 'down' });
    screen = await openDashboard({ phone, prepare });
    await pass(90_000);
    expect(screen.store.get()).toMatchObject({ isVpnConnected, hasError: true });
    screen.service.faults.clear();
    await pass(61_000);
    expect(screen.store.get()).toMatchObject({ hasError: false, memberNodes: { length: 14 } });
  });

  test.each([
    ['minute later', 60_000, 1],
    ['moment later', 59_000, 0],
    ['day earlier, as the clock was set back', -86_400_000, 1],
  ])('is loaded again at a return to the app a %s', async (_, laterMs, loads) => {
    await pass(1_000);
    screen.service.requests.length = 0;
    jest.setSystemTime(Date.now() - 1_000 + laterMs);
    screen.actions.nodes.refreshNodeListThrottled('foreground');
    await pass(100);
    expect(screen.service.requests.filter((request) => request === NODES)).toHaveLength(loads);
  });

  test('stays on the screen when the service loses the member for a moment, and goes when it is for good', async () => {
    const { actions, service, store } = screen;
    await pass(4_500);
    await connect();
    service.faults.set(NODES, { refuse: 'MEMBER_SERVICE_PROFILE_NOT_FOUND' });
    for (let load = 0; load < 3; load++) await actions.nodes.loadNodeList({ fresh: true });
    expect(store.get().memberNodes).toHaveLength(14);
    await Promise.all([actions.close.handleStop(), pass(1_000)]);
    expect(store.get()).toMatchObject({ memberNodes: [], hasError: false });
  });

  test('that comes after another member has signed in is not shown to him', async () => {
    await pass(4_500);
    const before = screen.store.get().memberNodes;
    const loading = screen.actions.nodes.loadNodeList();
    screen.hear({ token: makeJwt({ memberAccountId: 4711 }) });
    screen.service.faults.set(NODES, { body: { code: 0, data: { nodes: [{ nodeId: 1 }] } }, times: 1 });
    const shown = new Set<unknown>();
    screen.store.subscribe(() => void shown.add(screen.store.get().memberNodes.length));
    await Promise.all([loading, pass(1_000)]);
    expect([...shown]).toEqual([before.length]);
  });

  test('is said to be fresh only when it is', async () => {
    const { actions, service, toasts } = screen;
    await pass(4_500);
    await actions.view.regenerateConfig();
    service.faults.set(NODES, { status: 503, body: 'down' });
    await Promise.all([actions.view.regenerateConfig(), pass(20_000)]);
    expect(toasts).toEqual(['已刷新连接配置', '刷新失败，请稍后再试']);
  });
});
