import { facts, resetFacts } from '@/tests/platform/app-info';
import { native } from '@/tests/platform/native-modules';
import { appVersion, BRAND_FEATURES, brandMeta, brandMismatch, versionLabel } from '.';

beforeEach(() => {
  resetFacts();
  native.box = null;
});

it('follows the running brand from one read to the next', () => {
  expect([BRAND_FEATURES.memberAuthEnabled, BRAND_FEATURES.foregroundProbeThrottleMs]).toEqual([true, 300_000]);
  expect(brandMismatch()).toBeNull();
  native.box = { rc: { b: 'other' } };
  expect([BRAND_FEATURES.memberAuthEnabled, BRAND_FEATURES.foregroundProbeThrottleMs]).toEqual([false, 60_000]);
  expect(brandMismatch()).toEqual({ runtime: 'other', build: 'veltrane' });
});

it('replaces only those build facts that are missing or of another type', () => {
  facts['extras'] = { brandMeta: { id: 'veltrane', buildType: 'Preview', versionName: '1.2.0', versionCode: 12 } };
  expect(versionLabel()).toBe('1.2.0 / 12 / Preview');
  facts['extras'] = { brandMeta: { buildType: 'Preview', versionCode: '12' } };
  expect(brandMeta()).toEqual({ id: 'veltrane', buildType: 'Preview', versionName: '1.0.0', versionCode: 0 });
  expect(versionLabel()).toBe('1.0.0');
  facts['version'] = '';
  expect(appVersion()).toBe('1.0.0');
});
