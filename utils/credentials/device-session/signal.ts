import { asRecord } from '@/utils/common/check';

export const DEVICE_SESSION_REVOKED = 'DEVICE_SESSION_REVOKED';
export const LEGACY_ACCOUNT_TERMINATED_CODES = ['ACCOUNT_MISSING', 'ACCOUNT_SUSPENDED', 'ACCOUNT_BANNED'] as const;

const codeInData = (value: unknown) => asRecord(asRecord(value)?.['data'])?.['errorCode'];

/** Whether a reply's body, or the result made of it, says that the backend revoked this device. */
export function isDeviceSessionRevoked(value: unknown): boolean {
  return [asRecord(value)?.['errorCode'], codeInData(value)].includes(DEVICE_SESSION_REVOKED);
}

/** The code with which a body says that the account is gone, or null. */
export function legacyAccountTerminatedCode(value: unknown): (typeof LEGACY_ACCOUNT_TERMINATED_CODES)[number] | null {
  const own = asRecord(value)?.['errorCode'];
  const code = typeof own === 'string' ? own : codeInData(value);
  return LEGACY_ACCOUNT_TERMINATED_CODES.find((known) => known === code) ?? null;
}
