/*
 * Checks what becomes of a tunnel that dies with a change of network while the app is in the
 * background and the ticket route fails. Each test starts connected and in the background, and
 * leaveWifi then brings on the outage and hands back the function that ends it. Where a later
 * answer is possible, the dead tunnel is kept and tried again; where the service turns the member
 * away, it goes down.
 */
import { connectDashboard, FIRST_NODE, MINUTE, moveTo, type ConnectedDashboard } from '@/tests/fixtures/connected-dashboard';
import { pass } from '@/tests/fixtures/dashboard';
import { changeAppState } from '@/tests/platform/app-state';
import type { Fault } from '@/tools/service/faults';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { reportLogs } from '@/utils/logs/report';

const OUT_OF_REACH: Fault = { transport: 'refused' };

let screen: ConnectedDashboard;

beforeEach(async () => {
  screen = await connectDashboard();
  changeAppState('background');
});
afterEach(() => screen.leave());

/** The phone leaves its Wi-Fi, and the tunnel dies. Returns what lets the service answer again. */
function leaveWifi(fault: Fault): () => void {
  screen.engine.killTunnels();
  // The fault is set before the move, so that the first try on the new network already meets it.
  const mend = screen.service.faults.set(TICKET_ROUTE, fault);
  moveTo('cellular');
  return mend;
}

const carries = () => screen.engine.way()?.carries;

test.each<[string, Fault]>([
  ['is out of reach', OUT_OF_REACH],
  ['is down', { status: 503, body: 'down' }],
  ['does not renew the sign-in', { refuse: 'UNAUTHORIZED', status: 401 }],
  ['is busy', { refuse: 'BACKEND_TEMPORARY_FAILURE', status: 200 }],
  ['asks for patience', { refuse: 'MEMBER_NATIVE_POLICY_STALE' }],
])('a change of network in the pocket is made up for there when the service %s for 20 s', async (_, fault) => {
  screen.service.state.tickets.terms.sameTicket = true;
  const mend = leaveWifi(fault);
  await pass(20_000);
  expect(screen.engine.state().status).toBe('connected');
  mend();
  await pass(30_000);
  // Giving up would have shown a toast and sent a report, so the empty lists show that the change
  // stayed owed.
  expect([carries(), screen.toasts, jest.mocked(reportLogs).mock.calls]).toEqual([true, [], []]);
  screen.expectUpOn(FIRST_NODE);
});

test('another network is not kept waiting for as long as the last one was', async () => {
  const mend = leaveWifi(OUT_OF_REACH);
  // The waits grow during these minutes: outageWaitMs gives 8 to 10 s after one try but up to 40 s
  // after three, if its limit allows. The move to Wi-Fi starts the count over.
  await pass(5 * MINUTE);
  moveTo('wifi');
  await pass(10_000);
  mend();
  await pass(12_000);
  expect(carries()).toBe(true);
});

test.each<[string, Fault]>([
  ['turns the member away', { refuse: 'NO_ENTITLEMENT' }],
  ['says with HTTP 200 that his plan has ended', { refuse: 'NO_ENTITLEMENT', status: 200 }],
  ['turns him away with HTTP 200', { refuse: 'CONCURRENT_CONNECTION_LIMIT', status: 200 }],
])('a dead tunnel goes down there when the service %s', async (_, fault) => {
  leaveWifi(fault);
  await pass(20_000);
  screen.expectDown('connError');
});

test('it is tried ever less often while every request hangs, and at once when the member looks', async () => {
  const mend = leaveWifi({ transport: 'stall' });
  let awakeSeconds = 0;
  for (let second = 0; second < 3_600; second++) {
    await pass(1_000);
    if (!screen.timers.isFrozen()) awakeSeconds += 1;
  }
  // Less than 500 of 3,600 seconds may be awake, about one in seven.
  expect(awakeSeconds).toBeLessThan(500);
  mend();
  changeAppState('active');
  // Three seconds are shorter than even the first wait, so the return to the app has to bring the
  // try.
  await pass(3_000);
  expect(carries()).toBe(true);
  screen.expectUpOn(FIRST_NODE);
});
