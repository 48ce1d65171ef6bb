/*
 * Checks that the tab bar marks exactly one tab as selected and passes on each tap, even one on
 * the open tab.
 */
import { fireEvent, render, screen } from '@testing-library/react-native';

import VeltraneTabBar from './VeltraneTabBar';

test('marks the open page and reports every tap, also on the open page', () => {
  const taps = { onHome: jest.fn(), onServers: jest.fn(), onSettings: jest.fn() };
  render(<VeltraneTabBar active="servers" {...taps} />);
  // Comparing whole lists also fails when a second tab is marked.
  expect(screen.getAllByRole('tab', { selected: true })).toEqual([screen.getByRole('tab', { name: '服务器' })]);

  for (const name of ['首页', '服务器', '设置']) fireEvent.press(screen.getByRole('tab', { name }));
  for (const tap of Object.values(taps)) expect(tap).toHaveBeenCalledTimes(1);
});
