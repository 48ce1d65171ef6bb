import { extractNativeErrorReason, extractVpnConsentFailure } from './native-error';

const UNTOLD = {
  errorReason: 'unknown_native_reject',
  exceptionClass: '',
  deviceClass: 'unknown',
  manufacturer: '',
  brand: '',
  model: '',
  emuiVersion: '',
  sdkInt: 0,
  isHarmonyOs: false,
  consentConfirmed: null,
  consentDecision: '',
  consentReasonSource: '',
};

test('every error has a reason, and the phone is remembered from one to the next', () => {
  expect(extractNativeErrorReason('failed')).toEqual(UNTOLD);
  const phone = { deviceClass: 'xiaomi', manufacturer: 'Xiaomi', brand: 'Redmi', model: 'K60', sdkInt: 34 };
  const userInfo = { errorReason: 'xiaomi_selfstart_required', ...phone, consentConfirmed: false };
  const told = { ...UNTOLD, ...userInfo };
  const error = Object.assign(new Error('refused'), { userInfo });
  expect(extractNativeErrorReason(error)).toEqual(told);
  expect(extractNativeErrorReason({ userInfo: null, nativeReason: told })).toEqual(told);
  expect(extractNativeErrorReason(null)).toEqual({ ...UNTOLD, ...phone });
});

test.each([
  [new Error('VPN consent (ACTIVATE_VPN) not granted'), 'legacy_native_self_routed_guard'],
  [Object.assign(new Error('not granted'), { userInfo: { consentReasonSource: 'native' } }), 'native'],
  [new Error('other'), ''],
])('%s comes from "%s"', (error, reasonSource) => expect(extractVpnConsentFailure(error)).toEqual({ reasonSource }));
