/*
 * Renders the connection mode page with fixed props and checks that both modes can be pressed,
 * that a pending switch locks them, and that the hint follows its flag.
 */
import { fireEvent, render, screen } from '@testing-library/react-native';

import { VeltraneConnectionModePage } from './VeltraneConnectionModePage';

const onSelect = jest.fn();
const page = { current: 'smart', pendingTarget: null, showNextConnectHint: true, onSelect, onBack: jest.fn() } as const;
const modes = () => screen.getAllByRole('radio');

test('any mode can be chosen, until a switch is under way', () => {
  render(<VeltraneConnectionModePage {...page} />);
  expect(screen.getByRole('radio', { selected: true })).toBe(screen.getByLabelText('智能模式，绕过大多数本地网络。'));
  expect(screen.getByText('下次连接生效')).toBeVisible();
  // This presses the current mode as well, and the page reports it like the other one.
  modes().forEach((mode) => fireEvent.press(mode));
  expect(onSelect.mock.calls).toEqual([['smart'], ['global']]);

  screen.rerender(<VeltraneConnectionModePage {...page} pendingTarget="global" showNextConnectHint={false} />);
  modes().forEach((mode) => fireEvent.press(mode));
  // Still the two calls from before the rerender: presses on the locked rows added none.
  expect(onSelect).toHaveBeenCalledTimes(2);
  expect(screen.getByRole('radio', { busy: true })).toBe(screen.getByLabelText('全局模式，所有均通过 VPN 传输。'));
  expect(screen.queryByText('下次连接生效')).toBeNull();
});
