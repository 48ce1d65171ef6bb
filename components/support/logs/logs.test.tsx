/*
 * Drives `LogsScreen` through a test router, over a test file store and with clipboard, keyboard,
 * markers, reporting and prompts mocked. `open` writes the day files, renders the screen and sets
 * the clock; `press` taps and lets the asynchronous work settle. The checks then read the screen
 * or the calls that the mocks received. The clock helpers need Jest's fake timers.
 */
import { act, fireEvent, renderRouter, screen } from 'expo-router/testing-library';
import { Dimensions, Modal, RefreshControl } from 'react-native';

import { copyText } from '@/platform/clipboard';
import { onKeyboardChange } from '@/platform/keyboard';
import { fired } from '@/tests/fixtures/fired-markers';
import { contents, failing, files } from '@/tests/platform/files';
import { fireMarker } from '@/utils/fire-marker';
import { reportLogs } from '@/utils/logs/report';
import { showBrandedAlert, showBrandedConfirm } from '@/utils/notices/prompt';

import { LogsScreen } from './LogsScreen';

jest.mock('@/platform/clipboard', () => ({ copyText: jest.fn(async () => true) }));
// Subscribing must return a function, because the dialog calls it when it unmounts.
jest.mock('@/platform/keyboard', () => ({ onKeyboardChange: jest.fn(() => jest.fn()) }));
jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
// Only the inner module is replaced, so the tag options and their toggling, imported from the
// folder above it, stay real.
jest.mock('@/utils/logs/report/report', () => ({ reportLogs: jest.fn() }));
jest.mock('@/utils/notices/prompt', () => ({ showBrandedAlert: jest.fn(), showBrandedConfirm: jest.fn() }));

/**
 * Even 0 ms is useful: it lets pending promises and timers that are due run inside `act`.
 */
const pass = (ms = 0) => act(() => jest.advanceTimersByTimeAsync(ms));
const writeDay = (date: string) => files.writeText('documents', `logs/app-${date}.log`, `a line of ${date}\n`);
const lastAlert = () => jest.mocked(showBrandedAlert).mock.lastCall?.[0].message;
/**
 * Keeps a report under way for good, so that the busy state can be looked at.
 */
const never = () => new Promise<never>(() => undefined);

/**
 * The files are written before rendering, so that the first load finds them. Without dates the
 * screen opens on no files.
 */
async function open(...dates: string[]): Promise<void> {
  await Promise.all(dates.map(writeDay));
  renderRouter({ logs: LogsScreen }, { initialUrl: '/logs' });
  // Late in the UTC day, when much of the world has the next date already.
  jest.setSystemTime(Date.UTC(2026, 2, 10, 23, 30));
  await pass();
}

async function press(name: string | RegExp, role = 'button'): Promise<void> {
  fireEvent.press(screen.getByRole(role, { name }));
  await pass();
}

// Clearing forgets the calls but keeps implementations set with `mockResolvedValue` or
// `mockImplementation`, so those carry over into later tests.
beforeEach(() => {
  contents.clear();
  failing.clear();
  jest.clearAllMocks();
});

// By UTC it is 10 March, so the 9th reads as yesterday even where the 11th has begun, and the 5th
// is shown by its date. The first row adds a file dated the 11th and still expects today.
it.each([
  [['2026-03-11', '2026-03-10', '2026-03-09'], '今天'],
  [['2026-03-09', '2026-03-05'], '昨天'],
  [['2026-03-05', '2026-02-28'], '3/5'],
])('of %j it starts with %s', async (dates, label) => {
  await open(...dates);
  expect(screen.getByRole('radio', { checked: true })).toHaveTextContent(new RegExp(`^${label}2026`));
});

it('copies the chosen day, and stays busy until its alert is dismissed', async () => {
  await open('2026-03-10', '2026-03-05');
  let dismiss = (): void => undefined;
  // The executor runs at once, so `dismiss` holds the resolver before the button is pressed.
  jest.mocked(showBrandedAlert).mockReturnValueOnce(new Promise((resolve) => (dismiss = resolve)));
  await press(/3\/5/, 'radio');
  await press('複製日志');
  expect(copyText).toHaveBeenCalledWith(expect.stringContaining('a line of 2026-03-05'));
  expect(screen.getByRole('button', { name: '複製中' })).toBeDisabled();
  dismiss();
  await pass();

  // The files vanish behind the screen's back while the day stays chosen, so copying finds nothing
  // to copy.
  contents.clear();
  await press('複製日志');
  expect(lastAlert()).toBe('沒有可複製的日志內容');
});

it('clears only when asked twice, tells when it could not, and finds new files on a pull', async () => {
  await open('2026-03-05');
  // The confirm mock still returns undefined here, which counts as a refusal, so the file remains.
  await press('清空日志');
  expect(contents.size).toBe(1);
  jest.mocked(showBrandedConfirm).mockResolvedValue(true);
  failing.add('delete');
  await press('清空日志');
  expect(lastAlert()).toBe('清空日志失敗');
  failing.clear();
  await press('清空日志');
  expect(screen.getByText('暫無日志文件')).toBeVisible();
  await press('複製日志');
  expect(lastAlert()).toBe('請先選擇日期');

  await writeDay('2026-03-10');
  fireEvent(screen.UNSAFE_getByType(RefreshControl), 'refresh');
  await pass();
  expect(screen.getByText('日志內容 (2026-03-10)')).toBeVisible();
});

// Tags go out in the order of ticking. The third tap on 很卡 ticks it again after the second took it
// out, so `video_slow` ends up behind `whatsapp_blocked`. No ticks give undefined rather than an
// empty list.
it.each([
  [[], undefined],
  [[/閃退/, /很卡/, /WhatsApp/, /很卡/, /很卡/], ['app_unstable', 'whatsapp_blocked', 'video_slow']],
  [[/閃退/, /一切正常/], ['all_normal']],
  [[/一切正常/, /閃退/], ['app_unstable']],
])('taps on %s send %j, and nothing closes the dialog meanwhile', async (taps, feedbackTags) => {
  jest.mocked(reportLogs).mockImplementation(never);
  await open();
  await press('上報後台');
  for (const name of taps) await press(name, 'checkbox');
  // Blanks alone count as no text: the expected call has no field for it.
  fireEvent.changeText(screen.getByPlaceholderText(/油管看不了/), '  ');
  await press('上傳');
  expect(jest.mocked(reportLogs).mock.calls).toEqual([
    ['manual', { vpnStatus: 'user_manual_report', fullSession: true, feedbackTags }],
  ]);
  fireEvent(screen.UNSAFE_getByType(Modal), 'requestClose');
  expect(screen.getByText('正在收集診斷資料，約需數秒…')).toBeVisible();
  expect(screen.getByRole('checkbox', { name: /閃退/ })).toBeDisabled();
});

it('keeps the dialog above the keyboard, tells how that went, and opens empty again', async () => {
  const resize = (height: number) => act(() => Dimensions.set({ window: { ...Dimensions.get('window'), height } }));
  // Calls the listener that subscribed last, which is the open dialog's.
  const keyboard = (height: number) => act(() => jest.mocked(onKeyboardChange).mock.lastCall?.[0](height > 0, height));
  await open();
  await press('上報後台');
  await press(/閃退/, 'checkbox');
  const card = screen.getByTestId('reportFeedback.card');
  // The second, equal size must not count, hence one relayout below. The three keyboard calls
  // count as three toggles, and the greatest height, 340, falls into the bucket 300_500.
  resize(640);
  resize(640);
  keyboard(340);
  expect(card).toHaveStyle({ maxHeight: 220 });
  keyboard(280);
  expect(card).toHaveStyle({ maxHeight: 264 });
  keyboard(0);
  expect(card).toHaveStyle({ maxHeight: '100%' });
  fireEvent(card, 'layout');
  await pass(1_000);
  fireEvent(screen.UNSAFE_getByType(Modal), 'requestClose');

  expect(fireMarker).toHaveBeenCalledTimes(2);
  expect(fired('sprint42-report-modal-ui-state')).toMatchObject([
    { phase: 'modal_open', keyboard_max_height_px_bucket: '0', modal_open_to_close_ms_bucket: 'n/a' },
    {
      phase: 'modal_close',
      keyboard_toggle_count: 3,
      frame_relayout_count: 1,
      modal_root_on_layout_count: 1,
      keyboard_max_height_px_bucket: '300_500',
      modal_open_to_close_ms_bucket: '1000_5000',
    },
  ]);
  await press('上報後台');
  expect(screen.queryByRole('checkbox', { checked: true })).toBeNull();
});
