/** What a failing native call attaches; every field may be given by a test. */
export interface NativeFault {
  errorReason?: string;
  message?: string;
  code?: string;
  [detail: string]: unknown;
}

const isConsentReason = (reason: string) => /^vpn_(consent|permission)_/.test(reason);

/** An error as a rejected call of the native part carries it. */
export function nativeError(fault: NativeFault | string): Error {
  const { message, code, ...details } = typeof fault === 'string' ? { errorReason: fault } : fault;
  const errorReason = details.errorReason ?? '';
  const needsConsent = isConsentReason(errorReason);
  return Object.assign(new Error(message ?? `simulated failure: ${errorReason || 'no reason given'}`), {
    code: code ?? (needsConsent ? 'VPN_PERMISSION_ERROR' : 'START_SERVICE_ERROR'),
    userInfo: {
      exceptionClass: '',
      deviceClass: 'simulated',
      manufacturer: 'simulated',
      brand: 'simulated',
      model: 'browser',
      sdkInt: 34,
      isHarmonyOs: false,
      emuiVersion: '',
      consentConfirmed: needsConsent ? null : true,
      consentDecision: needsConsent ? 'missing' : 'granted',
      consentReasonSource: 'native',
      ...details,
    },
  });
}
