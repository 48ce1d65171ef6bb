/*
 * Drives the notices through a whole plain dashboard with a simulated service. It covers the kick
 * of a device, the three answers to an upgrade, the leak advisory and the offer of quick sign-in.
 * Prompts are collected in `prompts` rather than drawn, and `pass` moves the time on which timers
 * and requests depend.
 */
import { openPlainDashboard, pass, type PlainDashboard } from '@/tests/fixtures/plain-dashboard';
import { DEVELOPMENT_PLAIN_BRAND } from '@/settings/development';
import { fired } from '@/tests/fixtures/fired-markers';
import { changeAppState } from '@/tests/platform/app-state';
import { lock } from '@/tests/platform/biometrics';
import { declined, ROUTES } from '@/tools/service/plain';
import { FLAGS } from '@/utils/brand';
import { setGlobalPromptDismisser, setGlobalPromptManager, type PendingPrompt } from '@/utils/notices/prompt';
import * as leak from '@/utils/telemetry/android-update/leak';

// A fixed 50 ms takes the place of waiting for interactions. Together with the 120 ms delay of the
// offer, a prompt is due 170 ms after sign-in.
jest.mock('@/platform/interactions', () => ({
  afterInteractions(work: () => void) {
    const timer = setTimeout(work, 50);
    return () => clearTimeout(timer);
  },
}));

let screen: PlainDashboard;
let prompts: PendingPrompt[];

const titles = () => prompts.map(({ request }) => request.title);

beforeEach(async () => {
  prompts = [];
  setGlobalPromptManager((prompt) => void prompts.push(prompt));
  screen = await openPlainDashboard();
});
afterEach(() => screen.leave());

test('a kick that fails leaves the choice open; one that works frees one place and connects', async () => {
  const { actions, store, plain, service, user } = screen;
  plain.presence.fill(user);
  const [kicked = '', kept = ''] = plain.presence.all().map(({ deviceId }) => deviceId);
  // The call and the passing of time run side by side, because awaiting the call first would wait
  // for a clock that nobody moves.
  const kick = () => Promise.all([actions.notices.handleKickDevice(kicked), pass(3_000)]);
  await screen.connect();
  // The fault holds for one request, so the same kick succeeds when it is repeated below.
  service.faults.set(ROUTES.kick, { ...declined('不行'), times: 1 });
  await kick();
  expect(screen.toasts.at(-1)).toBe('踢掉失败，请稍后再试');
  expect(store.get()).toMatchObject({ kickModalVisible: true, isVpnConnected: false });
  // The second call arrives while the first is still under way and must be dropped. Otherwise
  // `kept` would lose its place too.
  await Promise.all([kick(), actions.notices.handleKickDevice(kept)]);
  expect(store.get()).toMatchObject({ kickModalVisible: false, isVpnConnected: true });
  // The freed place now belongs to this device, which shows that the kick went on to connect.
  expect(plain.presence.all().map(({ deviceId }) => deviceId)).toEqual([kept, screen.deviceId]);
});

// In the last row the user is anonymous, yet the brand's refusal comes first.
test.each([
  [true, true, []],
  [true, false, ['敬請期待']],
  [false, true, ['請聯繫管理員']],
])('an upgrade where the brand allows it: %s, of an anonymous user: %s', (enableAnonymousUpgrade, isAnonymous, told) => {
  // The assignment is shallow: the brand's entry is replaced whole and holds just this flag.
  Object.assign(FLAGS, { [DEVELOPMENT_PLAIN_BRAND]: { enableAnonymousUpgrade } });
  screen.hear({ isAnonymous });
  screen.actions.notices.handleUpgrade();
  // The form opens exactly when no dialog was shown.
  expect([titles(), screen.store.get().upgradeFormVisible]).toEqual([told, told.length === 0]);
});

test('a leak that lasts raises the advisory until the tunnel goes, with one marker a minute', async () => {
  const leakFor = (persistedMs: number) =>
    jest
      .spyOn(leak, 'getAndroid16LeakPersistenceState')
      .mockReturnValue({ persistedMs, firstLeakObservedAt: 1, lastLeakObservedAt: 1 + persistedMs });
  const shown = () => [screen.store.get().android16Advisory, fired('android16-limitation-advisory-shown').length];
  // One second short of the 30-second threshold, so the check at connect finds nothing to warn of.
  leakFor(29_000);
  await screen.connect();
  expect(shown()).toEqual([false, 0]);
  // The new value is seen at the next poll. Two polls fall into the 60 seconds, but they lie 30
  // seconds apart, so the second fires no marker.
  const spy = leakFor(45_000);
  await pass(60_000);
  expect(shown()).toEqual([true, 1]);
  // The third poll comes 60 seconds after the first marker, which is just enough for another.
  await pass(30_000);
  await Promise.all([screen.actions.close.handleStop(), pass(3_000)]);
  expect(shown()).toEqual([false, 2]);
  spy.mockRestore();
});

describe('the offer of quick sign-in', () => {
  const syncBiometricEnabledSnapshot = jest.fn(async () => undefined);
  const isPending = () => screen.inputs.get().pendingBiometricEnablePromptRefreshToken !== null;
  const signIn = () => screen.hear({ pendingBiometricEnablePromptRefreshToken: 'of the sign-in' });

  beforeEach(() => {
    lock.enrol();
    syncBiometricEnabledSnapshot.mockClear();
    // Does what the sign-in's owner would do on clearing, so `isPending` tells whether the offer
    // has used up its token.
    const clearPendingBiometricEnablePrompt = () => screen.hear({ pendingBiometricEnablePromptRefreshToken: null });
    screen.hear({ clearPendingBiometricEnablePrompt, syncBiometricEnabledSnapshot });
    // Settles the collected prompt as a dismissal. Without this the offer would go on waiting for
    // an answer after the blur.
    setGlobalPromptDismisser((source) => {
      prompts.find(({ request }) => request.source === source)?.settle({ actionKey: 'dismiss', checkboxChecked: false });
    });
  });

  test('is made once, and withdrawn when the user leaves', async () => {
    signIn();
    await pass(1_000);
    // A second focus while the prompt is open must not bring a second prompt.
    screen.actions.follow.handleFocus();
    await pass(1_000);
    expect([titles(), isPending()]).toEqual([['啟用下次快速登入'], true]);
    screen.actions.follow.handleBlur();
    await pass(0);
    // A dismissal counts as an answer: the token is gone and the snapshot was synced once.
    expect([isPending(), syncBiometricEnabledSnapshot.mock.calls.length]).toEqual([false, 1]);
  });

  test.each([
    ['is on another screen', () => screen.actions.follow.handleBlur(), () => screen.actions.follow.handleFocus()],
    ['is in another app', () => changeAppState('inactive'), () => changeAppState('active')],
    ['is anonymous', () => screen.hear({ isAnonymous: true }), () => screen.hear({ isAnonymous: false })],
  ])('waits while the user %s', async (_, leave, comeBack) => {
    signIn();
    // At 130 ms the delay of 120 has run out but the 50 ms wait has not, so the user leaves
    // between the two stages.
    await pass(130);
    leave();
    await pass(1_000);
    // Leaving before the prompt appears keeps the token, which is what lets the return offer it
    // again.
    expect([prompts.length, isPending()]).toEqual([0, true]);
    comeBack();
    await pass(1_000);
    expect(prompts).toHaveLength(1);
  });
});
