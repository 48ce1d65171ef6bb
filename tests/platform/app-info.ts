/** The facts of a test's installation; a test may change any of them. */
export const facts: Record<string, unknown> = {};

/**
 * Empties the object in place instead of replacing it, since `appInfo` reads this same object;
 * names that a test added go away too.
 */
export function resetFacts(): void {
  for (const name of Object.keys(facts)) delete facts[name];
  Object.assign(facts, {
    version: '1.0.0',
    androidVersionCode: 1,
    applicationId: 'app.veltrane.client',
    androidId: 'a1b2c3d4e5f60718',
    deviceName: 'Test phone',
    deviceBrand: 'Test',
    deviceManufacturer: 'Test',
    deviceModel: 'T1',
    osVersion: '14',
    apiLevel: 34,
    locale: 'zh-CN',
    timeZone: 'Asia/Shanghai',
    extras: {},
  });
}

resetFacts();

/**
 * Looks the fact up at each call, so a test's change shows at once. An undefined fact gives null,
 * while 0 and '' come through as they are.
 */
const read = (name: string) => () => facts[name] ?? null;

export const appInfo = {
  platform: 'android' as const,
  version: read('version'),
  androidVersionCode: read('androidVersionCode'),
  // An unknown name gives undefined here, not null.
  extra: (name: string): unknown => (facts['extras'] as Record<string, unknown>)[name],
  applicationId: read('applicationId'),
  androidId: read('androidId'),
  deviceName: read('deviceName'),
  deviceBrand: read('deviceBrand'),
  deviceManufacturer: read('deviceManufacturer'),
  deviceModel: read('deviceModel'),
  osVersion: read('osVersion'),
  apiLevel: read('apiLevel'),
  locale: read('locale'),
  timeZone: read('timeZone'),
};
