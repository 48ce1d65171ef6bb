/*
 * Exercises the prompt provider through the same global functions other code calls, on fake
 * timers, with the keyboard and the wait for interactions mocked. A test asks for prompts, moves
 * the clock through the rest and entry delays, then reads which titles are on screen and how each
 * promise was answered. Asking and showing are separate steps, so the clock position decides which
 * phase a prompt is in.
 */
import { act, fireEvent, render, screen } from '@testing-library/react-native';

import { dismissAppPrompt, showAppPrompt, showBrandedConfirm, type AppPromptRequest } from '@/utils/notices/prompt';

import { AppPromptProvider } from './AppPromptProvider';

jest.useFakeTimers();

/**
 * This has to equal the literal 10 in the interactions mock below. Jest hoists mock factories, and
 * they may not refer to an outer constant unless its name starts with "mock". The prompt enters 80
 * ms after the rest, so ENTRY_MS is 90.
 */
const SCREEN_REST_MS = 10;
const ENTRY_MS = SCREEN_REST_MS + 80;

/**
 * Holds the listener registered last, so a test can raise or lower the keyboard itself.
 */
let mockTellKeyboard: (visible: boolean) => void;
jest.mock('@/platform/keyboard', () => ({
  dismissKeyboard: jest.fn(),
  onKeyboardChange: (listener: (visible: boolean) => void) => {
    mockTellKeyboard = listener;
    return jest.fn();
  },
}));
jest.mock('@/platform/interactions', () => ({
  afterInteractions: (work: () => void) => {
    const timer = setTimeout(work, 10);
    return () => clearTimeout(timer);
  },
}));

/**
 * The async form also runs promise callbacks between timers, without which an answer would not
 * have reached its spy yet.
 */
const pass = (ms: number) => act(() => jest.advanceTimersByTimeAsync(ms));
const keyboard = (visible: boolean) => act(() => mockTellKeyboard(visible));
const press = (key: string) => fireEvent.press(screen.getByTestId(`appPrompt.action.${key}`));
/**
 * The titles come back in the order of this list, not of the screen, so the result tells which
 * prompts are visible and nothing about their arrangement.
 */
const shown = () => ['first', 'second', 'third'].filter((title) => screen.queryByText(title));

/**
 * The spy is called only once the promise resolves, so an untouched spy means the prompt is still
 * waiting for an answer.
 */
function ask(title: string, more: Partial<AppPromptRequest> = {}) {
  const settled = jest.fn();
  void showAppPrompt({ title, message: '', actions: [{ key: 'ok', label: 'OK' }], ...more }).then(settled);
  return settled;
}

const dismissed = { actionKey: 'dismiss', checkboxChecked: false };

it('answers "dismiss" while there is no screen to ask on, unless one comes at once', async () => {
  const early = ask('first');
  await pass(100);
  expect(early).toHaveBeenCalledWith(dismissed);

  // The provider is rendered in the same tick as the request, and the wait of 190 ms runs past the
  // moment at which the first prompt was given up.
  ask('second');
  render(<AppPromptProvider>{null}</AppPromptProvider>);
  await pass(100 + ENTRY_MS);
  expect(shown()).toEqual(['second']);
});

describe('a mounted provider', () => {
  // Jest accepts only undefined or a promise from a hook, hence the void around the render result.
  beforeEach(() => void render(<AppPromptProvider>{null}</AppPromptProvider>));

  it('shows one prompt at a time, in the order of arrival', async () => {
    const first = ask('first');
    const second = ask('second');
    await pass(ENTRY_MS);
    expect(shown()).toEqual(['first']);
    press('ok');
    // The next prompt takes over at once, without a second entry delay. Only the answer needs the
    // pass(0) that follows, because it arrives through a promise.
    expect(shown()).toEqual(['second']);
    await pass(0);
    expect(first).toHaveBeenCalledWith({ actionKey: 'ok', checkboxChecked: false });
    expect(second).not.toHaveBeenCalled();
  });

  it('answers with the latest tick, also when the dialog is closed beside its buttons', async () => {
    const answer = ask('first', { checkbox: { label: 'Do not ask again', initialValue: true } });
    const next = ask('second', { checkbox: { label: 'Do not ask again' } });
    await pass(ENTRY_MS);
    const box = () => screen.getByTestId('appPrompt.checkbox');
    // Two presses take the tick from true to false and back to true, and the backdrop then answers
    // with true. The second prompt sets no initial value and starts unticked, so the first one's
    // tick must not carry over.
    fireEvent.press(box());
    fireEvent.press(box());
    fireEvent.press(screen.getByTestId('modal.backdrop'));
    expect(box()).not.toBeChecked();
    press('ok');
    await pass(0);
    expect(answer).toHaveBeenCalledWith({ actionKey: 'dismiss', checkboxChecked: true });
    expect(next).toHaveBeenCalledWith({ actionKey: 'ok', checkboxChecked: false });
  });

  it('waits for the keyboard to go, but no longer than 1200 ms', async () => {
    keyboard(true);
    ask('first');
    await pass(SCREEN_REST_MS);
    // The keyboard goes down right after the rest, so only the 80 ms of entry remain.
    keyboard(false);
    await pass(80);
    expect(shown()).toEqual(['first']);
    press('ok');

    keyboard(true);
    ask('second');
    // With the keyboard still up, the prompt is due at 10 + 1200 + 80 = 1290 ms. This stops at
    // 1289, and the next millisecond brings it on screen.
    await pass(SCREEN_REST_MS + 1200 + 79);
    expect(shown()).toEqual([]);
    await pass(1);
    expect(shown()).toEqual(['second']);
  });

  // The second column is the time passed before the withdrawal. At 10 ms the keyboard decides
  // whether the prompt is held or already counting its 80 ms of entry.
  it.each([
    ['waiting for the screen to rest', 0, false],
    ['held while the keyboard is up', SCREEN_REST_MS, true],
    ['about to enter', SCREEN_REST_MS, false],
    ['on screen', ENTRY_MS, false],
  ])('withdraws a prompt that is %s', async (_, after, keyboardVisible) => {
    keyboard(keyboardVisible);
    const withdrawn = ask('first', { source: 'login' });
    const untagged = ask('second');
    await pass(after);
    act(() => dismissAppPrompt('login'));
    // Outlasts the longest route of the remaining prompt, which is the 1200 ms keyboard limit plus
    // its entry delay.
    await pass(2000);
    expect(withdrawn).toHaveBeenCalledWith(dismissed);
    expect(shown()).toEqual(['second']);
    // Without a source the call reaches the untagged prompt too, which the withdrawal for "login"
    // left alone.
    act(() => dismissAppPrompt());
    await pass(0);
    expect(untagged).toHaveBeenCalledWith(dismissed);
  });

  it('leaves nobody waiting when it goes', async () => {
    const answers = [ask('first'), ask('second')];
    await pass(ENTRY_MS);
    // At the unmount one prompt is on screen, one is queued behind it and one has only just been
    // asked for.
    answers.push(ask('third'));
    screen.unmount();
    await pass(0);
    answers.forEach((answer) => expect(answer).toHaveBeenCalledWith(dismissed));
  });

  it.each([
    ['confirm', true],
    ['cancel', false],
  ])('tells a confirmation from the "%s" button', async (key, expected) => {
    const answer = showBrandedConfirm({ title: 'first', message: '' });
    await pass(ENTRY_MS);
    press(key);
    expect(await answer).toBe(expected);
  });
});
