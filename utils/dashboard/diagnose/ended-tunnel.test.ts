/*
 * Drives a connected dashboard through the ways a tunnel can end or be replaced, and checks that
 * nothing is measured past it. The tests move the app state, the engine and the clock, then
 * compare requests by the way they took. They also read what is remembered outside the dashboard:
 * the last probe, the exit snapshot and the routing mode.
 */
import { connectDashboard, FIRST_NODE, MINUTE, moveTo } from '@/tests/fixtures/connected-dashboard';
import { VIDEO_SITE_URL } from '@/settings/preflight';
import type { ConnectedDashboard } from '@/tests/fixtures/connected-dashboard';
import { openNextDashboard, pass } from '@/tests/fixtures/dashboard';
import { changeAppState } from '@/tests/platform/app-state';
import { getLastProbeArgs } from '@/utils/probes/content';
import { getConnectionModeSnapshot } from '@/utils/routing/mode';
import { getExitSnapshot } from '@/utils/telemetry/exit-snapshot';

let screen: ConnectedDashboard;

beforeEach(async () => {
  screen = await connectDashboard();
});
afterEach(() => screen.leave());

/** Requests of the content probes that left from the member's own address. */
const sentPast = () => screen.service.countByWay('content probes').direct;
/**
 * Tests subtract a count taken earlier, so verdicts sent while the tunnel was still up do not
 * matter.
 */
const verdicts = () =>
  screen.service.state.reports.connectivityEvents.filter(({ eventType }) => eventType === 'content_plane_probe').length;

test('a tunnel that is up is measured on a return to the app', async () => {
  changeAppState('background');
  await pass(6 * MINUTE);
  const before = screen.service.countByWay('content probes').tunnel;
  changeAppState('active');
  await pass(MINUTE);
  expect(screen.service.countByWay('content probes').tunnel).toBeGreaterThan(before);
  expect(sentPast()).toBe(0);
});

test.each<[string, () => unknown]>([
  ['is ended by the system', () => screen.engine.stopTunnel('revoked')],
  ['is lost without a word', () => screen.engine.loseTunnel()],
])('after a tunnel %s while the app is away, nothing is measured past it', async (_, end) => {
  changeAppState('background');
  await pass(6 * MINUTE);
  // The tunnel ends in the background, so the return to the app is the first moment at which a
  // probe could leave directly.
  end();
  const before = verdicts();
  changeAppState('active');
  await pass(2 * MINUTE);
  // The direct count is compared with 0 itself, so the connect in the setup must not have sent any
  // either.
  expect([sentPast(), verdicts() - before, getLastProbeArgs(), getExitSnapshot()]).toEqual([0, 0, null, null]);
});

test.each([5_100, 6_000, 8_000, 12_000])('nor %i ms after its connect, in the middle of a run', async (atMs) => {
  await Promise.all([screen.actions.close.handleUserDisconnect(), pass(MINUTE)]);
  const before = verdicts();
  // Slow answers keep probe requests open, so the tunnel can end between a request and its answer.
  screen.service.faults.set('content probes', { delayMs: 700 });
  // Not awaited, because the moments in the table count from the start of the connect and not from
  // its end.
  void screen.actions.connect.handleStart();
  await pass(atMs);
  screen.engine.stopTunnel('revoked');
  await pass(2 * MINUTE);
  expect([sentPast(), verdicts() - before, getLastProbeArgs(), getExitSnapshot()]).toEqual([0, 0, null, null]);
});

test('the check of a new tunnel is not made past it, when it is lost without a word', async () => {
  await Promise.all([screen.actions.close.handleUserDisconnect(), pass(MINUTE)]);
  await Promise.all([screen.actions.connect.handleStart(), pass(1_000)]);
  screen.engine.loseTunnel();
  const checks = () => screen.service.countByWay(VIDEO_SITE_URL).direct;
  const before = checks();
  await pass(25_000);
  // The store still says connected, so the check was not held back by a disconnect that the
  // dashboard had noticed.
  expect([screen.store.get().isVpnConnected, checks() - before]).toEqual([true, 0]);
});

test('the next sign-in begins without the routing mode of a tunnel that ended with the one before', async () => {
  expect(getConnectionModeSnapshot().effective).toBe('global');
  screen.close();
  // The tunnel ends only after its dashboard is closed, yet the next one must not start with
  // 'global'.
  screen.engine.stopTunnel('closed');
  const next = openNextDashboard(screen);
  expect(getConnectionModeSnapshot().effective).toBeNull();
  next.close();
});

test('after a change of network the tunnel that took its place is remembered', async () => {
  moveTo('cellular');
  await pass(MINUTE);
  expect(screen.reopens()).toBe(1);
  // Both memories must name the node again after the reopen; the end of the old tunnel must not
  // leave them empty.
  expect([getLastProbeArgs()?.nodeId, getExitSnapshot()?.nodeId]).toEqual([FIRST_NODE, FIRST_NODE]);
});
