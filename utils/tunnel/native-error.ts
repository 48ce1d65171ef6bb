import { asFiniteNumber, asRecord, asText, errorMessage, type JsonRecord } from '@/utils/common/check';
import type { NativeReason } from '@/utils/tunnel/engine';

type DeviceText = 'deviceClass' | 'manufacturer' | 'brand' | 'model' | 'emuiVersion';
type DeviceFacts = Pick<NativeReason, DeviceText | 'sdkInt' | 'isHarmonyOs'>;

/** What earlier errors told of this phone, for those that leave it out. */
let device: DeviceFacts = {
  deviceClass: 'unknown',
  manufacturer: '',
  brand: '',
  model: '',
  emuiVersion: '',
  sdkInt: 0,
  isHarmonyOs: false,
};

function deviceFacts(told: JsonRecord): DeviceFacts {
  const fact = (name: DeviceText) => asText(told[name]) ?? device[name];
  device = {
    deviceClass: fact('deviceClass'),
    manufacturer: fact('manufacturer'),
    brand: fact('brand'),
    model: fact('model'),
    emuiVersion: fact('emuiVersion'),
    sdkInt: asFiniteNumber(told.sdkInt) || device.sdkInt,
    isHarmonyOs: told.isHarmonyOs === true || device.isHarmonyOs,
  };
  return device;
}

/** Why the native part refused a call, with a default for everything that the error leaves out. */
export function extractNativeErrorReason(error: unknown): NativeReason {
  const { userInfo, nativeReason } = asRecord(error) ?? {};
  const told = { ...asRecord(nativeReason), ...asRecord(userInfo) };
  const { consentConfirmed } = told;
  return {
    errorReason: asText(told.errorReason) ?? 'unknown_native_reject',
    exceptionClass: asText(told.exceptionClass) ?? '',
    ...deviceFacts(told),
    consentConfirmed: typeof consentConfirmed === 'boolean' ? consentConfirmed : null,
    consentDecision: asText(told.consentDecision) ?? '',
    consentReasonSource: asText(told.consentReasonSource) ?? '',
  };
}

const CONSENT_REASONS = ['vpn_consent_required', 'vpn_permission_required', 'vpn_permission_denied'];

/** Whether a failed call says that the member has yet to allow the VPN. */
export function isConsentFailure(error: unknown): boolean {
  const { errorReason, consentConfirmed } = extractNativeErrorReason(error);
  return CONSENT_REASONS.includes(errorReason) && consentConfirmed !== false;
}

export interface VpnConsentFailure {
  /** Who says that the consent is missing. */
  reasonSource: string;
}

const OLD_GUARD_MESSAGE = 'vpn consent (activate_vpn) not granted';

export function extractVpnConsentFailure(error: unknown): VpnConsentFailure {
  const { consentReasonSource } = extractNativeErrorReason(error);
  const isOldGuard = consentReasonSource === '' && errorMessage(error).toLowerCase().includes(OLD_GUARD_MESSAGE);
  return { reasonSource: isOldGuard ? 'legacy_native_self_routed_guard' : consentReasonSource };
}
