/*
 * Measures one node that answers and one that refuses, then ends the measuring by unmounting or by
 * connecting and waits for retries that must not come.
 */
import { act, renderHook } from '@testing-library/react-native';
import { native } from '@/tests/platform/native-modules';
import { useNodeLatency } from './useNodeLatency';

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

it.each(['gone', 'connected'])('shows what was measured, and retries nothing once the screen is %s', async (change) => {
  const tcpPing = jest.fn(async (host: string) => (host === 'near' ? 20 : Promise.reject(new Error('refused'))));
  native.box = { tcpPing };
  const { result, rerender, unmount } = renderHook(useNodeLatency, { initialProps: false });
  const { measureAll } = result.current;
  // The index becomes the id, which is the key in `latencyMap`: 0 for 'near', 1 for 'far'.
  const nodes = ['near', 'far'].map((ip, id) => ({ id, ip, port: 1, nodeType: 'sk6', config: '' }));
  await act(() => measureAll(nodes));
  expect(result.current.latencyMap).toMatchObject({ 0: { latency: 20 }, 1: { latency: null } });
  expect(result.current.measureAll).toBe(measureAll);
  if (change === 'gone') unmount();
  else rerender(true);
  await jest.advanceTimersByTimeAsync(60_000);
  // One call per node; a retry within the minute would make a third.
  expect(tcpPing).toHaveBeenCalledTimes(2);
});
