/*
 * Follows the hook from its default, through the first fetched reading, to later change events.
 */
import { act, renderHook } from '@testing-library/react-native';
import { changeNetwork } from '@/tests/platform/network-state';
import { useNetworkOnline } from './useNetworkOnline';

it('counts as offline only when the system says so', async () => {
  const { result } = renderHook(() => useNetworkOnline());
  expect(result.current).toEqual({ isOnline: true, type: 'unknown' });
  // Lets the promise of `fetch` settle, so that its reading replaces the default.
  await act(async () => undefined);
  expect(result.current).toEqual({ isOnline: true, type: 'wifi' });
  act(() => changeNetwork({ type: 'none', isConnected: false }));
  expect(result.current).toEqual({ isOnline: false, type: 'none' });
  // Null is not a plain no, and the empty type falls back to 'unknown'.
  act(() => changeNetwork({ type: '', isConnected: null }));
  expect(result.current).toEqual({ isOnline: true, type: 'unknown' });
});
