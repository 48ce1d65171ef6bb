import { connectDashboard, MINUTE, moveTo } from '@/tests/fixtures/connected-dashboard';
import { pass } from '@/tests/fixtures/dashboard';
import { changeAppState } from '@/tests/platform/app-state';
import { ROUTES } from '@/tools/service/plain';
import { connectionManager } from '@/utils/connection-manager';
import { reconnectManager } from '@/utils/reconnect-manager';
import { closeVpnForSessionEnd } from '@/utils/session-end';

test("a member's tunnel has no heartbeat and no supervisor, and asks none of the other brands' routes", async () => {
  const screen = await connectDashboard();
  const { actions, service } = screen;
  const steps = [
    () => actions.close.handleStop(),
    () => actions.connect.handleStart(),
    () => moveTo('cellular'),
    () => changeAppState('background'),
    () => changeAppState('active'),
    () => actions.diagnose.buildDiagnosticBaseConfig(),
    () => actions.switch.handleKeloSelectNode(104),
  ];
  for (const step of steps) {
    await Promise.all([step(), pass(2 * MINUTE)]);
    expect([reconnectManager.state, connectionManager.isConnectionDesired()]).toEqual(['idle', false]);
  }
  screen.expectUpOn(104);
  screen.closeScreen();
  screen.openScreen();
  await pass(2 * MINUTE);
  await Promise.all([closeVpnForSessionEnd('explicit_logout'), pass(MINUTE)]);
  expect(Object.values(ROUTES).filter((route) => service.requests.includes(route))).toEqual([]);
  await screen.leave();
});
