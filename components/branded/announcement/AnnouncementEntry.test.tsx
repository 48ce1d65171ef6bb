/*
 * Checks how button and dialog play together, with the announcement hook mocked. The hook's open()
 * hands out a promise that the test settles itself, which makes it possible to close the dialog
 * before the answer comes.
 */
import { act, fireEvent, render, screen } from '@testing-library/react-native';
import { Dimensions, Modal } from 'react-native';

import { useAnnouncement } from '@/hooks/useAnnouncement';

import AnnouncementEntry from './AnnouncementEntry';

jest.mock('@/hooks/useAnnouncement', () => ({ useAnnouncement: jest.fn() }));

type Hook = ReturnType<typeof useAnnouncement>;
type Opening = Awaited<ReturnType<Hook['open']>>;

/**
 * Built from local parts, so the expected day is 2026.03.09 in whatever zone the tests run. Half
 * past midnight would expose a day taken from UTC in zones east of it.
 */
const publishedAt = new Date(2026, 2, 9, 0, 30).toISOString();
const shown: Opening = {
  outcome: 'show',
  announcement: { id: 7, revision: 1, title: '维护', body: '今晚', publishedAt, expiresAt: null },
};
const markSeen = jest.fn();
const logSkip = jest.fn();
let answer: (opening: Opening) => void;
/**
 * Keeps the resolver of the latest opening in answer, so calling answer() settles that one.
 */
const open = () => new Promise<Opening>((resolve) => (answer = resolve));

function entry(change: Partial<Hook> = {}) {
  const hook = { visible: true, showBadge: false, resetCount: 0, open, markSeen, logSkip, ...change };
  jest.mocked(useAnnouncement).mockReturnValue(hook);
  return <AnnouncementEntry compact={false} isNetworkOffline={false} />;
}

function tap(): void {
  render(entry());
  fireEvent.press(screen.getByRole('button', { name: '公告' }));
  expect(screen.getByText('正在加载公告…')).toBeOnTheScreen();
}

const isOpen = () => screen.queryByLabelText('关闭公告') !== null;

beforeEach(() => jest.clearAllMocks());

it('marks what it shows as read, and keeps showing it when it expires, but not for another account', async () => {
  tap();
  await act(async () => answer(shown));
  // The announcement has expired, so the button goes, but the dialog that is already open must
  // stay.
  screen.rerender(entry({ visible: false }));
  expect(screen.getByText('2026.03.09')).toBeOnTheScreen();
  expect(markSeen.mock.calls).toEqual([[7]]);
  // A new resetCount stands for another account and must close the dialog.
  screen.rerender(entry({ resetCount: 1 }));
  expect(isOpen()).toBe(false);
});

it('stays closed, and marks nothing, when the answer comes after the way back', async () => {
  tap();
  // Stands for the Android back button, which reaches a Modal by this event.
  fireEvent(screen.UNSAFE_getByType(Modal), 'requestClose');
  await act(async () => answer(shown));
  // The late answer may neither reopen the dialog nor mark anything as read; it is only logged.
  expect([isOpen(), markSeen.mock.calls, logSkip.mock.calls]).toEqual([false, [], [['late-after-close']]]);
});

it('leaves out its word where a narrow screen has large text', () => {
  const window = Dimensions.get('window');
  Dimensions.set({ window: { ...window, width: 320, fontScale: 1.5 } });
  render(entry({ showBadge: true }));
  expect(screen.getByRole('button', { name: '公告，有新公告' })).not.toHaveTextContent(/公告/);
  // Puts the real window back for later tests and shows that the word returns without a new render
  // call.
  act(() => Dimensions.set({ window }));
  expect(screen.getByText('公告')).toBeOnTheScreen();
});
