/*
 * Exercises the update probe, the network reading and the leak probe with a fake native module, a
 * fake key-value store and a mocked logger. The cases steer the code through `facts`,
 * `native.box`, `stored` and `failing`, then look at the result, the store and the log. The store
 * is emptied before each test, but the leak probe's state lives in its module, so the leak cases
 * reset that themselves.
 */
import { facts } from '@/tests/platform/app-info';
import { failing, stored } from '@/tests/platform/key-value';
import { native } from '@/tests/platform/native-modules';
import { logApp } from '@/utils/logger';
import {
  detectAndroid16NetworkAnomaly,
  getAndroid16LeakPersistenceState,
  readPostUpdateAgeMs,
  runAndroid16PostUpdateProbe,
  runAndroid16UdpLeakProbe,
} from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const SEEN = 'android16.lastSeenVersionCode';
const UPDATED = 'android16.lastPostUpdateAt';
/**
 * The second word tells the probe's messages apart: 'detected' for an update, 'storage' for a
 * failed store.
 */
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
  // The native 130 counts only when the app info has no code, as in the last row.
  native.box = { detectAndroid16NetworkAnomaly: async () => ({ sdkInt, versionCode: 130, networksHaveVpn: 'yes' }) };
  expect(await runAndroid16PostUpdateProbe()).toBe(isUpdated);
  // Level 32 still returns true and stores 121, but gets neither the warning nor the time of the
  // update.
  const isNoted = isUpdated && sdkInt >= 33;
  expect([stored.get(SEEN), stored.has(UPDATED), logged()]).toEqual([after, isNoted, isNoted ? ['detected'] : []]);
});

it('knows no update without a version or a store, and says when the store failed', async () => {
  // The rejected reading carries no version either, so the probe stops before it touches the
  // store.
  native.box = { detectAndroid16NetworkAnomaly: () => Promise.reject(new Error('busy')) };
  facts['androidVersionCode'] = null;
  expect([await runAndroid16PostUpdateProbe(), stored.size, logged()]).toEqual([false, 0, []]);
  facts['androidVersionCode'] = 121;
  failing.add('get');
  expect([await runAndroid16PostUpdateProbe(), logged()]).toEqual([false, ['storage']]);
});

it.each([
  [null, { error: 'native_module_unavailable' }],
  [() => Promise.reject(new Error('busy')), { error: 'busy' }],
  [async () => 'ok', { error: 'native_returned_non_object' }],
  [async () => ({ sdkInt: '36', possibleLeak: 1, networksHaveVpn: 'no', brand: 'B', queriedAt: 5 }), { brand: 'B', queriedAt: 5 }],
])('keeps of an answer only what has the right type (%#)', async (ask, kept) => {
  native.box = ask && { detectAndroid16NetworkAnomaly: ask };
  // `toEqual` passes over keys that are undefined, so optional fields dropped for a wrong type
  // need no mention.
  const nothing = { platform: 'android', queriedAt: expect.any(Number), sdkInt: 0, possibleLeak: false };
  expect(await detectAndroid16NetworkAnomaly()).toEqual({ ...nothing, ...kept });
});

// The hour is inclusive: 5,000,000 - 1,400,000 is just 3,600,000, one more is too old, and a time
// in the future gives -1.
it.each([
  ['1400000', 3_600_000],
  ['1399999', null],
  ['5000001', null],
  ['soon', null],
])('an update at %s has the age %s', async (time, ageMs) => {
  stored.set(UPDATED, time);
  expect(await readPostUpdateAgeMs(5_000_000)).toBe(ageMs);
});

describe('a leak', () => {
  const leaking = { sdkInt: 36, possibleLeak: true, activeNetworkPresent: true, activeNetworkHasVpn: false };

  /** One sample, 15 s after the one before; tells how long the leak has lasted. */
  async function sample(change: object = {}, vpnActive = true): Promise<number> {
    jest.advanceTimersByTime(15_000);
    native.box = { detectAndroid16NetworkAnomaly: async () => ({ ...leaking, ...change }) };
    await runAndroid16UdpLeakProbe({ trigger: 'test', vpnActive });
    return getAndroid16LeakPersistenceState().persistedMs;
  }

  beforeEach(async () => {
    jest.useFakeTimers();
    // Without a tunnel the probe clears its state, which would otherwise carry over from the test
    // before.
    await sample({}, false);
  });
  afterEach(() => jest.useRealTimers());

  it('is warned of once it has lasted 30 s, with the age of the update', async () => {
    stored.set(UPDATED, String(Date.now()));
    // The samples fall 15, 30 and 45 s after the update, so the third finds a leak of 30 s and an
    // age of 45 s.
    expect([await sample(), await sample(), logged()]).toEqual([0, 15_000, []]);
    await sample();
    expect(jest.mocked(logApp).mock.calls).toMatchObject([
      ['warn', '[Android16-UDPLeak] possible leak detected', { persistedMs: 30_000, postUpdateAgeMs: 45_000 }],
    ]);
  });

  it.each([
    ['begins anew after the tunnel was down', {}, false, 0],
    ['begins anew after the tunnel was the active network', { activeNetworkHasVpn: true }, true, 0],
    ['begins anew after a sample that does not name the active network', { activeNetworkHasVpn: undefined }, true, 0],
    ['begins anew after a time without any network', { activeNetworkPresent: false }, true, 0],
    ['lasts through a sample that the system cannot judge', { sdkInt: 35, possibleLeak: false }, true, 30_000],
  ])('%s', async (_, change, vpnActive, persistedMs) => {
    // Leaking samples stand on both sides of the changed one, 30 s apart: kept state gives 30,000,
    // cleared state 0.
    await sample();
    await sample(change, vpnActive);
    expect(await sample()).toBe(persistedMs);
  });
});
