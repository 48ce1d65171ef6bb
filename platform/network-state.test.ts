/*
 * Feeds `networkState.fetch` mocked library answers and checks the corrected connectedness: a
 * network still of type "vpn" counts as no connection from API 29 on, and an unknown network gives
 * null instead of the library's false.
 */
import NetInfo from '@react-native-community/netinfo';
import { Platform } from 'react-native';
import { networkState } from './network-state';

jest.mock('@react-native-community/netinfo', () => ({ fetch: jest.fn() }));

test.each([
  ['wifi', true, 34, true],
  ['none', false, 34, false],
  ['vpn', true, 29, false],
  ['vpn', true, 28, true],
  ['unknown', false, 34, null],
])('a network of type "%s" that the library calls connected: %j, on Android API %i: %j', async (type, told, apiLevel, isConnected) => {
  jest.spyOn(Platform, 'Version', 'get').mockReturnValue(apiLevel);
  jest.mocked(NetInfo.fetch).mockResolvedValue({ type, isConnected: told, isInternetReachable: told, details: null } as never);
  expect(await networkState.fetch()).toMatchObject({ type, isConnected });
});
