/*
 * Drives the help features through a whole dashboard fixture on fake time. The guide tests move
 * the clock around its two-second poll and look at the routes pushed; the feedback and network
 * tests hold a request open, act while it is pending, then let it finish. Brand facts, storage
 * failures and timers are shared between tests, so they are put back after each one.
 */
import { openDashboard, pass } from '@/tests/fixtures/dashboard';
import { facts, resetFacts } from '@/tests/platform/app-info';
import { changeAppState } from '@/tests/platform/app-state';
import { failing } from '@/tests/platform/key-value';
import { noteGuideShown } from '@/utils/always-on-guide';
import { reportLogs, type LogReportReceipt } from '@/utils/logs/report';
import { noteOpenDialog } from '@/utils/screen';

beforeEach(() => jest.useFakeTimers());
afterEach(() => {
  jest.useRealTimers();
  resetFacts();
  failing.clear();
});

describe('the always-on guide', () => {
  test('opens by itself once on a listed brand', async () => {
    facts['deviceBrand'] = 'Redmi';
    const first = await openDashboard();
    // The two steps, 1 999 ms and then 1 ms, pin the delay: nothing is pushed before exactly 2 000
    // ms.
    await pass(1_999);
    expect(first.routes).toEqual([]);
    await pass(1);
    expect(first.routes).toEqual(['/(app)/always-on-vpn-guide']);

    noteGuideShown();
    first.closeScreen();
    first.openScreen();
    await pass(5_000);
    expect(first.routes).toHaveLength(1);
    first.close();
  });

  test('waits until nothing lies over the home page, and the member is there', async () => {
    facts['deviceBrand'] = 'Redmi';
    const { actions, routes, store, close } = await openDashboard();
    // Each pair covers the home page in one way and uncovers it again. No time passes between one
    // comeBack and the next leave, or the dialog after the last, so no tick ever finds the page
    // free.
    const states: [() => void, () => void][] = [
      [actions.follow.handleBlur, actions.follow.handleFocus],
      [() => changeAppState('background'), () => changeAppState('active')],
      [() => store.set({ page: 'servers' }), () => store.set({ page: 'home' })],
      [() => store.set({ overlay: 'feedback' }), () => store.set({ overlay: null })],
    ];
    for (const [leave, comeBack] of states) {
      leave();
      await pass(5_000);
      comeBack();
    }
    const closeDialog = noteOpenDialog();
    await pass(5_000);
    expect(routes).toEqual([]);
    closeDialog();
    // The poll has gone on behind the dialog, so its next tick is at most 2 000 ms away, whatever
    // its phase.
    await pass(2_000);
    expect(routes).toEqual(['/(app)/always-on-vpn-guide']);
    close();
  });

  test.each<[string, (close: () => void) => unknown]>([
    ['on another brand', () => (facts['deviceBrand'] = 'Test')],
    ['when the dashboard has closed', (close) => close()],
    ['when it may have been seen', () => failing.add('get')],
  ])('stays away %s', async (_, change) => {
    facts['deviceBrand'] = 'Redmi';
    const { routes, close } = await openDashboard();
    // The change comes at 1 000 ms, ahead of the first tick at 2 000 ms. With 'get' failing the
    // guide may have been seen, and the single attempt ends without a push.
    await pass(1_000);
    change(close);
    await pass(5_000);
    expect(routes).toEqual([]);
    close();
  });
});

test('a late receipt empties the text, and leaves the type and the page that the member has gone on to', async () => {
  const { actions, store, toasts, close } = await openDashboard();
  let confirm!: (receipt: LogReportReceipt) => void;
  jest.mocked(reportLogs).mockClear().mockReturnValueOnce(new Promise((resolve) => (confirm = resolve)));
  actions.help.openFeedback();
  actions.help.setFeedbackType('speed');
  actions.help.setFeedbackText('很慢');
  // The second call finds feedbackSending already true and returns, which is why reportLogs is
  // expected only once.
  const sending = [actions.help.submitFeedback(null), actions.help.submitFeedback(null)];
  // Another overlay replaces the form while the report is pending; the late receipt must not close
  // it.
  actions.view.openConnectionMode();
  await pass(1_000);
  expect([store.get().feedbackText, toasts]).toEqual(['很慢', []]);

  confirm({ id: 7 } as LogReportReceipt);
  await Promise.all(sending);
  const options = { vpnStatus: 'user_manual_report', fullSession: true, userFeedbackText: '很慢' };
  expect(jest.mocked(reportLogs).mock.calls).toEqual([['manual', options]]);
  expect(store.get()).toMatchObject({ overlay: 'connectionMode', feedbackType: 'speed', feedbackText: '', feedbackSending: false });
  expect(toasts).toEqual(['感谢您的反馈，我们已收到']);
  close();
});

test('a network test that is under way is not begun again, also when its page is closed and opened', async () => {
  const { actions, store, service, close } = await openDashboard();
  const asked = () => service.received('https://github.com').length;
  service.faults.set('https://github.com/', { delayMs: 2_000 });
  actions.help.openNetworkTest();
  await pass(1_000);
  actions.view.closeOverlay();
  actions.help.openNetworkTest();
  void actions.help.runNetworkTest();
  await pass(1_500);
  // At 2 500 ms the delayed answer of 2 000 ms is in. Reopening the page and the direct call both
  // came at 1 000 ms, during the first test, and added no request.
  expect([asked(), store.get().networkTesting]).toEqual([1, false]);

  // Once the first test is over a new one is allowed, so the count goes to 2.
  void actions.help.runNetworkTest();
  await pass(2_500);
  expect([asked(), store.get().networkTesting]).toEqual([2, false]);
  close();
});
