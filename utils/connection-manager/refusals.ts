import { ApiError, HttpStatusError } from '@/utils/api-interceptor';
import { isTicketDenyError } from '@/utils/backend/message';
import { asFiniteNumber, asList, asRecord, asText } from '@/utils/common/check';

export const BUSINESS_REFUSAL_CODE = 1;
export const DEVICE_LIMIT_CODE = 2;

export interface ActiveDevice {
  deviceId: string;
  platform: string;
  /** Milliseconds since the epoch; 0 when the backend does not say. */
  connectedAt: number;
}

/** The account has as many devices connected as its plan allows. */
export class DeviceLimitError extends Error {
  override readonly name = 'DeviceLimitError';

  constructor(
    readonly maxDevices: number = 1,
    readonly activeDevices: ActiveDevice[] = [],
  ) {
    super('裝置數已達上限');
  }
}

function readActiveDevice(value: unknown): ActiveDevice[] {
  const device = asRecord(value) ?? {};
  const deviceId = asText(device['deviceId']);
  const [platform, connectedAt] = [asText(device['platform']) ?? '', asFiniteNumber(device['connectedAt']) ?? 0];
  return deviceId ? [{ deviceId, platform, connectedAt }] : [];
}

/** Null for any other failure. */
export function asDeviceLimitError(error: unknown): DeviceLimitError | null {
  if (!(error instanceof ApiError) || error.code !== DEVICE_LIMIT_CODE) return null;
  const { maxDevices, activeDevices } = asRecord(error.data) ?? {};
  return new DeviceLimitError(asFiniteNumber(maxDevices) ?? 1, asList(activeDevices).flatMap(readActiveDevice));
}

/** The backend has turned a request for a ticket down: asking again would get the same answer. */
export function isTicketRefused(error: unknown): boolean {
  if (error instanceof ApiError) return error.code === BUSINESS_REFUSAL_CODE || error.code === DEVICE_LIMIT_CODE;
  if (error instanceof HttpStatusError) return error.status === 401 || error.status === 403;
  return error instanceof DeviceLimitError || isTicketDenyError(error);
}

/** The account behind the token no longer exists. */
export function isAccountMissingError(error: unknown): boolean {
  if (!(error instanceof ApiError) || error.code !== BUSINESS_REFUSAL_CODE) return false;
  const { reason, errorCode } = asRecord(error.data) ?? {};
  return reason === 'account_missing' || errorCode === 'ACCOUNT_MISSING';
}

/** All that a business refusal says in words; null for any other failure. */
export function businessRefusalText(error: unknown): string | null {
  const { code, msg, message } = asRecord(error) ?? {};
  return code === BUSINESS_REFUSAL_CODE ? `${asText(msg) ?? ''} ${asText(message) ?? ''}` : null;
}
