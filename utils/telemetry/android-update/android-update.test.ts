import { facts } from '@/tests/platform/app-info';
import { failing, stored } from '@/tests/platform/key-value';
import { native } from '@/tests/platform/native-modules';
import { logApp } from '@/utils/logger';
import { runAndroid16PostUpdateProbe } from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const SEEN = 'android16.lastSeenVersionCode';
const UPDATED = 'android16.lastPostUpdateAt';
const logged = () => jest.mocked(logApp).mock.calls.map(([, message]) => message.split(' ')[1]);

beforeEach(() => {
  jest.clearAllMocks();
  stored.clear();
  failing.clear();
});

it.each([
  ['the first start ever', null, 121, 34, false, '121'],
  ['an update', '120', 121, 34, true, '121'],
  ['an update on a phone that it does not trouble', '120', 121, 32, true, '121'],
  ['a downgrade', '121', 120, 34, false, '120'],
  ['an unreadable note', 'none', 121, 34, false, '121'],
  ['a build that only the native part can name', '120', null, 34, true, '130'],
])('%s', async (_, before, versionCode, sdkInt, isUpdated, after) => {
  if (before) stored.set(SEEN, before);
  facts['androidVersionCode'] = versionCode;
  native.box = { detectAndroid16NetworkAnomaly: async () => ({ sdkInt, versionCode: 130, networksHaveVpn: 'yes' }) };
  expect(await runAndroid16PostUpdateProbe()).toBe(isUpdated);
  const isNoted = isUpdated && sdkInt >= 33;
  expect([stored.get(SEEN), stored.has(UPDATED), logged()]).toEqual([after, isNoted, isNoted ? ['detected'] : []]);
});

it('knows no update without a version or a store, and says when the store failed', async () => {
  native.box = { detectAndroid16NetworkAnomaly: () => Promise.reject(new Error('busy')) };
  facts['androidVersionCode'] = null;
  expect([await runAndroid16PostUpdateProbe(), stored.size, logged()]).toEqual([false, 0, []]);
  facts['androidVersionCode'] = 121;
  failing.add('get');
  expect([await runAndroid16PostUpdateProbe(), logged()]).toEqual([false, ['storage']]);
});
