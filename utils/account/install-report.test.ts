/*
 * Loads the module afresh for three fingerprints and reports twice, the second time under another
 * fingerprint. One log entry may result, and both handles must still come from the first
 * fingerprint.
 */
import type * as InstallReport from './install-report';

let mockFingerprint: string;
const mockLogApp = jest.fn();
jest.mock('@/utils/credentials/device-identity', () => ({ getDeviceFingerprint: async () => mockFingerprint }));
jest.mock('@/utils/logger', () => ({ logApp: mockLogApp }));

// The legacy handle keeps hex letters of the prefix: the a of "ha:" leads A9F3C07E, while "lt:"
// has none to leave.
it.each([
  ['ha:9f3c07e2b1', '9F3C07E2', 'A9F3C07E'],
  ['lt:3f2b9c1e-77aa', '3F2B9C1E', '3F2B9C1E'],
  ['LT:7xyz', '70000000', '70000000'],
])('names the device %s %s, and notes its first launch only', async (fingerprint, deviceId, legacyDeviceId) => {
  mockFingerprint = fingerprint;
  mockLogApp.mockClear();
  // The module keeps both handles in variables, so without a reset the second case would see the
  // first one's.
  jest.resetModules();
  const { shortDeviceId, legacyShortDeviceId, reportInstallOnce } = jest.requireActual<typeof InstallReport>('./install-report');
  await reportInstallOnce();
  mockFingerprint = 'lt:another';
  await reportInstallOnce();
  expect([await shortDeviceId(), await legacyShortDeviceId()]).toEqual([deviceId, legacyDeviceId]);
  const data = { deviceId, legacyDeviceId, platform: 'android' };
  expect(mockLogApp.mock.calls).toEqual([['info', 'device install tracked (first launch)', data]]);
});
