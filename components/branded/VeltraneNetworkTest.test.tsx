/*
 * Draws the page with no results and without the optional props, and checks that it asks for a
 * first run, keeps the tools entry disabled and leaves the protocol slot out.
 */
import { render, screen } from '@testing-library/react-native';

import VeltraneNetworkTest from './VeltraneNetworkTest';

test('before the first run the page invites to one, and offers no tool that it was not given', () => {
  const results = { passCount: 0, totalCount: 0, lastCheckedAt: '—', items: [] };
  render(<VeltraneNetworkTest {...results} onBack={jest.fn()} onRetest={jest.fn()} />);
  expect(screen.getByText('尚未检测')).toBeOnTheScreen();
  expect(screen.getByText('点击「重新检测」开始网络体检')).toBeOnTheScreen();
  expect(screen.getByRole('button', { name: '重新测试' })).toBeEnabled();
  expect(screen.getByRole('button', { name: /诊断工具/ })).toBeDisabled();
  expect(screen.queryByTestId('veltrane.networktest.protocolTestSlot')).toBeNull();
});
