import { connectDashboard, MINUTE, type ConnectedDashboard } from '@/tests/fixtures/connected-dashboard';
import { boxModule } from '@/platform/native-modules';
import { pass } from '@/tests/fixtures/dashboard';
import { changeAppState } from '@/tests/platform/app-state';
import { SEEDED_MEMBER } from '@/tools/service/backend';
import { closeVpnForSessionEnd } from '@/utils/session-end';

const FOUND_DOWN = '连接中断，请手动重连';

let screen: ConnectedDashboard;

beforeEach(async () => {
  screen = await connectDashboard();
});
afterEach(() => screen.leave());

const end = () => screen.engine.stopTunnel('revoked');

describe('a tunnel that the app finds down is told once', () => {
  test.each([
    ['before the eyes of the member', () => undefined],
    ['under another screen', () => screen.actions.follow.handleBlur()],
  ])('at once %s', async (_, look) => {
    look();
    end();
    await pass(5_000);
    expect(screen.toasts).toEqual([FOUND_DOWN]);
    screen.actions.follow.handleFocus();
    changeAppState('background');
    changeAppState('active');
    await pass(5 * MINUTE);
    expect(screen.toasts).toEqual([FOUND_DOWN]);
  });

  test.each([
    ['was away', () => undefined],
    ['had swiped the app away', () => screen.closeScreen()],
  ])('when the member who %s comes back', async (_, leave) => {
    leave();
    changeAppState('background');
    end();
    await pass(10 * MINUTE);
    expect(screen.toasts).toEqual([]);
    changeAppState('active');
    screen.openScreen();
    await pass(5_000);
    expect(screen.toasts).toEqual([FOUND_DOWN]);
  });
});

test('one that the system has started anew by the time he comes back has not ended', async () => {
  changeAppState('background');
  end();
  await pass(MINUTE);
  void boxModule()?.boxOpen?.();
  await pass(MINUTE);
  changeAppState('active');
  await pass(5_000);
  expect([screen.store.get().isVpnConnected, screen.toasts]).toEqual([true, []]);
});

describe('a tunnel whose end has words of its own', () => {
  const failClose = () => {
    screen.engine.playNext('boxClose', { fails: 'sing_box_dial_error' });
    screen.engine.playNext('boxForceKill', { fails: 'sing_box_dial_error' });
  };

  test.each<[string, () => unknown]>([
    ['the member stops', () => screen.actions.close.handleUserDisconnect()],
    ['fails to stop at first, and ends later', () => {
      failClose();
      void screen.actions.close.handleUserDisconnect();
      setTimeout(end, 20_000);
    }],
    ['goes with the sign-in', () => closeVpnForSessionEnd('explicit_logout')],
    ['goes with the traffic', () => {
      const { state } = screen.service;
      state.memberships.of(state.accounts.named(SEEDED_MEMBER.username)).usedBytes = 150e9;
      screen.actions.plan.performFreeTrafficRefresh();
    }],
  ])('because it %s is not told as found down', async (_, act) => {
    void act();
    await pass(MINUTE);
    changeAppState('background');
    changeAppState('active');
    await pass(MINUTE);
    expect(screen.engine.state().status).toBe('disconnected');
    expect(screen.toasts).not.toContain(FOUND_DOWN);
  });
});
