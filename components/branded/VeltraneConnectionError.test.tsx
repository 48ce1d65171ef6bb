/*
 * Checks the text of the server line and that the three buttons and the hardware back press reach
 * their callbacks. The logger and the platform's back handling are mocks, so the test can take the
 * registered back handler and call it itself.
 */
import { fireEvent, render, screen } from '@testing-library/react-native';

import { onHardwareBack } from '@/platform/hardware-back';
import { logApp } from '@/utils/logger';

import VeltraneConnectionError from './VeltraneConnectionError';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));
jest.mock('@/platform/hardware-back', () => ({ onHardwareBack: jest.fn(() => jest.fn()) }));

const actions = { onReconnect: jest.fn(), onSwitchServer: jest.fn(), onFeedback: jest.fn(), onBack: jest.fn() };

// A latency of 0 is a real value and must not turn into dashes; an empty serverSub must take its
// separator with it.
test.each([
  [{ serverName: '香港 01', serverSub: '九龙', latency: 0 }, '九龙 ｜ 0 ms'],
  [{ serverName: '—', serverSub: '', latency: null }, '-- ms'],
])('%j reads "%s"', (server, line) => {
  render(<VeltraneConnectionError {...actions} {...server} />);
  expect(screen.getByText(line)).toBeVisible();
  // The globe is expected just for the name "—". The query includes hidden elements because the
  // badge may be kept from screen readers.
  expect(screen.queryByText('🌐', { includeHiddenElements: true }) !== null).toBe(server.serverName === '—');
});

test('every way on leads where it says, also the back button of the phone', () => {
  render(<VeltraneConnectionError {...actions} latency={5} serverName="A" />);
  for (const name of ['重新连接', '更换服务器', '反馈问题']) fireEvent.press(screen.getByRole('button', { name }));
  const [pressBack] = jest.mocked(onHardwareBack).mock.lastCall ?? [];
  // The page's own callback returns nothing, yet the registered handler must return true, which
  // tells React Native that the press is dealt with.
  expect(pressBack?.()).toBe(true);
  for (const action of Object.values(actions)) expect(action).toHaveBeenCalledTimes(1);
  // The exact list also proves that the three buttons write no log entry here.
  expect(jest.mocked(logApp).mock.calls).toEqual([['info', '[VPN607] conn_error_back', {}]]);
});
