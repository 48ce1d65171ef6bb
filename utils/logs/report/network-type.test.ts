/*
 * Checks networkTypeToken for the exact token of each outcome, with the network module and the
 * last seen type mocked: a fresh type, a read that hangs or fails, and an absent module.
 */
import { getCachedNetworkType, getNetInfoModule, type NetworkState } from '@/utils/network-state';
import { networkTypeToken } from './network-type';

jest.mock('@/utils/network-state', () => ({ getCachedNetworkType: jest.fn(), getNetInfoModule: jest.fn() }));

const reads = (type: string) => async () => ({ type, isConnected: true, isInternetReachable: true, details: null });
const hangs = () => new Promise<never>(() => undefined);

test.each<[token: string, fetch: NetworkState['fetch'] | null, lastSeen: string | null]>([
  ['cellular', reads('Cellular'), 'wifi'],
  ['ni-unknown', reads('unknown'), null],
  ['wi_fi_direct_of_a__x', reads('Wi-Fi direct of a kind'), null],
  ['wifi-c-tmo', hangs, 'wifi'],
  ['ni-timeout', hangs, null],
  ['a_very_long__x-c-emp', () => Promise.reject(new Error('gone')), 'a_very_long_name'],
  ['ni-absent', null, null],
])('%s', async (token, fetch, lastSeen) => {
  jest.useFakeTimers();
  jest.mocked(getNetInfoModule).mockReturnValue(fetch && { fetch, addEventListener: jest.fn() });
  jest.mocked(getCachedNetworkType).mockReturnValue(lastSeen);
  // The clock has to move while the token is pending. A fetch that never settles ends only at the
  // 1,500 ms limit, so awaiting the token first would hang.
  const [read] = await Promise.all([networkTypeToken(), jest.advanceTimersByTimeAsync(1_500)]);
  expect(read).toBe(token);
});
