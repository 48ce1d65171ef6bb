import { changeNetwork, networkState } from '@/tests/platform/network-state';
import { systemClock } from '@/utils/common/clock';
import { getCachedNetworkType, getNetInfoModule, isCellularNetwork, isWifiNetwork } from '.';
import { createNetworkBridge } from './bridge';

test('our own tunnel never shows as a change of network', async () => {
  changeNetwork({ type: 'vpn' });
  const service = getNetInfoModule();
  expect(getCachedNetworkType()).toBeNull();
  expect(await service?.fetch()).toMatchObject({ type: 'unknown', isConnected: true });

  const seen: string[] = [];
  const unsubscribe = service?.addEventListener(({ type }) => seen.push(type));
  changeNetwork({ type: 'wifi' });
  expect(isWifiNetwork()).toBe(true);
  changeNetwork({ type: 'vpn' });
  changeNetwork({ type: 'none', isConnected: false });
  changeNetwork({ type: 'vpn', isConnected: true });
  expect(isWifiNetwork()).toBe(true);
  changeNetwork({ type: 'cellular' });
  expect([isCellularNetwork(), isWifiNetwork()]).toEqual([true, false]);
  expect(seen).toEqual(['wifi', 'wifi', 'none', 'wifi', 'cellular']);
  unsubscribe?.();
  changeNetwork({ type: 'wifi' });
  expect(seen).toHaveLength(5);
});

test('a failed load is tried again after 200, 400, … ms and given up after 30 s', () => {
  let now = 1_000;
  const load = jest.fn(() => {
    throw new Error('no native part');
  });
  const { getNetInfoModule: get } = createNetworkBridge(load, { ...systemClock, now: () => now });
  const attemptsAfter = (ms: number) => {
    now += ms;
    expect(get()).toBeNull();
    return load.mock.calls.length;
  };
  expect([0, 199, 1, 399, 1].map(attemptsAfter)).toEqual([1, 1, 2, 2, 3]);
  expect(attemptsAfter(29_400)).toBe(4);
  expect(attemptsAfter(60_000)).toBe(4);

  const { getNetInfoModule: recovered } = createNetworkBridge(() => networkState);
  expect(recovered()).toBe(recovered());
});
