import { act, renderHook } from '@testing-library/react-native';
import { native } from '@/tests/platform/native-modules';
import { useNodeLatency } from './useNodeLatency';

it('shows what was measured, and retries nothing after the screen has gone', async () => {
  jest.useFakeTimers();
  const tcpPing = jest.fn(async (host: string) => (host === 'near' ? 20 : Promise.reject(new Error('refused'))));
  native.box = { tcpPing };
  const { result, unmount } = renderHook(() => useNodeLatency());
  const { measureAll } = result.current;
  const nodes = ['near', 'far'].map((ip, id) => ({ id, ip, port: 1, nodeType: 'sk6', config: '' }));
  await act(() => measureAll(nodes));
  expect(result.current.latencyMap).toMatchObject({ 0: { latency: 20 }, 1: { latency: null } });
  expect(result.current.measureAll).toBe(measureAll);
  unmount();
  await jest.advanceTimersByTimeAsync(60_000);
  expect(tcpPing).toHaveBeenCalledTimes(2);
  jest.useRealTimers();
});
