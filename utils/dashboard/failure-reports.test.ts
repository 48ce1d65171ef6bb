/*
 * Checks how many failure reports go up without being asked for when opens fail, on a dashboard
 * that is already connected when a test starts. The engine is told beforehand which opens fail,
 * and the vpnStatus of the reports then shows what was uploaded.
 */
import { connectDashboard, MINUTE, moveTo, type ConnectedDashboard } from '@/tests/fixtures/connected-dashboard';
import { pass } from '@/tests/fixtures/dashboard';
import { reportLogs } from '@/utils/logs/report';

let screen: ConnectedDashboard;

/** Of the reports that nobody asked for, those that tell of a failure. */
const reported = () =>
  jest.mocked(reportLogs).mock.calls.flatMap(([, details]) => (details?.vpnStatus ? [details.vpnStatus] : []));

beforeEach(async () => {
  screen = await connectDashboard();
});
afterEach(() => screen.leave());

test('a reconnect whose every open fails uploads one report', async () => {
  // Four failures are queued, yet the expected list has one entry: the count follows the reconnect
  // and not its opens.
  screen.engine.playNext('boxOpen', ...Array(4).fill({ fails: 'sing_box_dial_error' }));
  moveTo('cellular');
  await pass(20_000);
  expect(reported()).toEqual(['start_failed:android:member_reconnect']);
});

test('and one that comes up at the second open uploads none', async () => {
  screen.engine.playNext('boxOpen', { fails: 'sing_box_dial_error' });
  moveTo('cellular');
  await pass(MINUTE);
  screen.expectUpOn(101);
  expect(reported()).toEqual([]);
});

test('a connect that fails uploads one', async () => {
  // Time passes alongside the close and not after it, so a close that waits on a timer can finish.
  await Promise.all([screen.actions.close.handleUserDisconnect(), pass(1_000)]);
  screen.engine.playNext('boxOpen', { fails: 'sing_box_dial_error' });
  await Promise.all([screen.actions.connect.handleStart(), pass(5_000)]);
  expect(reported()).toEqual(['start_failed:android:network']);
});
