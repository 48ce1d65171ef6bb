import { facts } from '@/tests/platform/app-info';
import { native } from '@/tests/platform/native-modules';
import { failing, secrets } from '@/tests/platform/secure-store';
import { sha256Hex } from '@/utils/common/hash';
import { getFireMarkerCount } from '@/utils/fire-marker';
import { clearDeviceFingerprint, getDeviceFingerprint, getHardwareId } from '.';

const KEY = 'device_fingerprint';
const UUID = '[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}';
const LOW_TRUST = new RegExp(`^lt:${UUID}$`);
const untrustedMarkers = () => getFireMarkerCount('sprint59-fingerprint-untrusted');

beforeEach(async () => {
  failing.clear();
  native.box = null;
  facts['androidId'] = null;
  for (const method of ['log', 'warn', 'error'] as const) jest.spyOn(console, method).mockImplementation();
  await clearDeviceFingerprint();
});

// A trusted id is remembered for the process, so the devices without one come first.
it.each([null, '', '1234567', '0000-0000-00', ' 9774D56D682E549C '])('does not trust the Android ID %j', async (id) => {
  facts['androidId'] = id;
  expect(await getHardwareId()).toEqual({ value: null, source: null, trust: 'none' });
  const before = untrustedMarkers();
  expect(await getDeviceFingerprint()).toMatch(LOW_TRUST);
  expect(untrustedMarkers()).toBe(before + 1);
});

it('gives concurrent callers one fingerprint and keeps it', async () => {
  const [first, second] = await Promise.all([getDeviceFingerprint(), getDeviceFingerprint()]);
  expect(second).toBe(first);
  expect(secrets.get(KEY)).toBe(first);
});

it.each(['get', 'set'] as const)('has one for this process when the store fails to %s', async (operation) => {
  failing.add(operation);
  const temporary = await getDeviceFingerprint();
  expect(temporary).toMatch(LOW_TRUST);
  expect(await getDeviceFingerprint()).toBe(temporary);
  expect(secrets.has(KEY)).toBe(false);
});

it('uses no hardware id under a brand without free trial', async () => {
  native.box = { rc: { b: 'other' } };
  facts['androidId'] = 'a1b2c3d4e5f60718';
  expect(await getDeviceFingerprint()).toMatch(LOW_TRUST);
  await clearDeviceFingerprint();
  failing.add('get');
  expect(await getDeviceFingerprint()).toMatch(new RegExp(`^${UUID}$`));
});

it('anchors the fingerprint to a trusted id as it is, also while the store fails, and replaces older forms', async () => {
  facts['androidId'] = ' A1b2c3d4e5f60718';
  const anchored = `ha:${sha256Hex(' A1b2c3d4e5f60718').slice(0, 40)}`;
  for (const [stored, expected] of [
    [null, anchored],
    ['hw:0011', anchored],
    ['0b0e7c3a-0000-4000-8000-000000000000', anchored],
    ['lt:kept', 'lt:kept'],
  ] as const) {
    await clearDeviceFingerprint();
    if (stored) secrets.set(KEY, stored);
    expect(await getDeviceFingerprint()).toBe(expected);
    expect(secrets.get(KEY)).toBe(expected);
  }
  for (const operation of ['get', 'set'] as const) {
    await clearDeviceFingerprint();
    failing.add(operation);
    expect(await getDeviceFingerprint()).toBe(anchored);
    failing.clear();
  }
});
