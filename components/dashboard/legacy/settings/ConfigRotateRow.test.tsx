/*
 * Exercises the row against a fake service on fake timers: confirmation, rotation, cooldown,
 * failure messages and retry. `show` renders the row and records host callbacks and toasts in one
 * ordered list, while prompts land in an array and wait for `answer`. A test therefore presses,
 * answers, lets time pass and then compares that list. The cooldown outlives the row, which is why
 * it is reset before each test.
 */
import { act, fireEvent, render, screen } from '@testing-library/react-native';

import { playPlainUser } from '@/tests/fixtures/plain-user';
import { declined, ROUTES } from '@/tools/service/plain';
import { markRotateAttempted } from '@/utils/config-rotate';
import { type PendingPrompt, setGlobalPromptManager } from '@/utils/notices/prompt';

import { ConfigRotateRow } from './ConfigRotateRow';

jest.mock('expo-router', () => ({ useRouter: jest.fn(), useFocusEffect: jest.fn() }));

const row = () => screen.getByLabelText('重新生成連線配置');
/**
 * The async variant lets promises settle between timers, and `act` applies the resulting state
 * updates.
 */
const pass = (ms: number) => act(() => jest.advanceTimersByTimeAsync(ms));

async function show() {
  const { service, user } = await playPlainUser();
  const prompts: PendingPrompt[] = [];
  // Stands in for the prompt UI: a question is only stored, and nothing goes on until a test
  // settles it.
  setGlobalPromptManager((prompt) => void prompts.push(prompt));
  const steps: string[] = [];
  // Adds the number of rotate requests received so far, so 'before 0' and 'rotated 1' prove that
  // the request went out between the two calls.
  const step = (name: string) => () => void steps.push(`${name} ${service.received(ROUTES.rotateConfig).length}`);
  // Kept as a value so that a test can mount the same row again after unmounting it.
  const element = (
    <ConfigRotateRow
      onBeforeRotate={step('before')}
      onRequestHostDismiss={step('dismiss')}
      onRotated={step('rotated')}
      onToast={(text) => void steps.push(text)}
      userId={user.id}
    />
  );
  render(element);
  // Settles the oldest open prompt and removes it, so a follow-up prompt becomes the first in the
  // array.
  async function answer(actionKey: string, thenMs = 0) {
    prompts.shift()?.settle({ actionKey, checkboxChecked: false });
    await pass(thenMs);
  }
  return { service, prompts, steps, element, answer };
}

beforeEach(() => {
  jest.useFakeTimers();
  for (const method of ['log', 'warn', 'error'] as const) jest.spyOn(console, method).mockImplementation();
  // Clears the mark left by an earlier test, whose wait would otherwise block this one.
  markRotateAttempted(0);
});
afterEach(() => jest.useRealTimers());

test('it asks first, rotates between the two calls of its host, and holds every row for 30 s', async () => {
  const { service, steps, element, answer } = await show();
  fireEvent.press(row());
  await answer('cancel');
  fireEvent.press(row());
  await answer('continue', 10_000);
  // Each press dismisses the host, the cancelled one too, but only the second goes on to rotate.
  // `splice(0)` also empties the list for the next check.
  expect(steps.splice(0)).toEqual(['dismiss 0', 'dismiss 0', 'before 0', 'rotated 1', '配置已更新，請重新連線']);
  expect(row()).toBeDisabled();

  screen.unmount();
  render(element);
  fireEvent.press(row());
  await answer('continue');
  // 10 of the 30 seconds have passed. The fresh row can be pressed, but going on is refused with
  // the remaining 20.
  expect(steps).toEqual(['dismiss 1', '請等 20 秒後再試']);
  await pass(19_000);
  expect(row()).toHaveTextContent(/請等 1 秒後再試/);
  await pass(1_000);
  expect(row()).toBeEnabled();
  // The refused attempt sent nothing.
  expect(service.received(ROUTES.rotateConfig)).toHaveLength(1);
});

// The first three faults offer a retry and the others only an acknowledgement. Of the
// 100-character reason 77 are kept, which makes 80 with the dots. The last case answers with code
// 0 but does not confirm the rotation, and that counts as a failure.
test.each([
  [{ status: 503 }, '伺服器暫時無法回應，請稍後再試', '重試,取消'],
  [{ transport: 'dns' }, '網路連線失敗，請檢查網路後再試', '重試,取消'],
  [{ transport: 'timeout' }, '請求逾時，請稍後再試', '重試,取消'],
  [{ status: 429 }, '操作太頻繁，請稍後再試', '我知道了'],
  [{ status: 401 }, '登入已過期，請重新登入後再試', '我知道了'],
  [declined('x'.repeat(100)), `驗證失敗：${'x'.repeat(77)}...`, '我知道了'],
  [{ body: { code: 0, data: { rotated: false } } }, '驗證失敗：伺服器未確認配置已更新', '我知道了'],
] as const)('%j is told as %s', async (fault, message, buttons) => {
  const { service, prompts, steps, answer } = await show();
  service.faults.set(ROUTES.rotateConfig, fault);
  fireEvent.press(row());
  await answer('continue', 29_000);
  const failure = prompts.find(({ request }) => request.title === '更新配置失敗')?.request;
  expect([failure?.message, failure?.actions.map(({ label }) => label).join()]).toEqual([message, buttons]);
  // After a failure neither `onRotated` nor a toast is expected.
  expect(steps).toEqual(['dismiss 0', 'before 0']);
});

// Pins the edge of the wait, which a failed attempt starts too: after 29 s one second is left, and
// at 30 s the retry goes through.
test.each([
  [29_000, '請等 1 秒後再試'],
  [30_000, '配置已更新，請重新連線'],
])('a retry after %i ms ends with %s', async (ms, toast) => {
  const { service, steps, answer } = await show();
  service.faults.set(ROUTES.rotateConfig, { body: { code: 1, msg: 'bad gateway' }, times: 1 });
  fireEvent.press(row());
  await answer('continue', ms);
  // Here the confirmation sits one `data` level deeper and must still be accepted.
  service.faults.set(ROUTES.rotateConfig, { body: { code: 0, data: { data: { rotated: true } } } });
  await answer('retry', 1_000);
  expect(steps.at(-1)).toBe(toast);
});

// A missing user outranks the given reason, which shows only once there is a user.
test('it says why it cannot be used', () => {
  render(<ConfigRotateRow disabled disabledReason="正在連線" />);
  expect(row()).toHaveTextContent(/需要登入後才能使用/);
  screen.rerender(<ConfigRotateRow disabled disabledReason="正在連線" userId={1} />);
  expect(row()).toHaveTextContent(/正在連線/);
  expect(row()).toBeDisabled();
});
