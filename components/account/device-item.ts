import { asFiniteNumber, asList, asRecord, asText, asTextOrNumber } from '@/utils/common/check';
import { twoDigits } from '@/utils/common/two-digits';

/** One device that may use the account, as the service tells it. */
export interface MemberDeviceRecord {
  authorizationId: string;
  displayName?: unknown;
  deviceId?: unknown;
  platform?: unknown;
  appVersion?: unknown;
  lastSeenAt?: unknown;
  currentDevice?: unknown;
  status?: unknown;
}

export interface DeviceUiItem {
  authorizationId: string;
  name: string;
  platform: string;
  appVersion: string;
  maskedDeviceId: string;
  lastActive: string;
  /** This very device. */
  isCurrent: boolean;
}

const NONE = '—';

export function maskDeviceId(deviceId: unknown): string {
  const id = asText(deviceId) ?? NONE;
  return id.length > 8 ? `${id.slice(0, 4)}••••${id.slice(-4)}` : id;
}

/** A text as the service gave it; a number, in seconds or milliseconds, as the phone's own time. */
function formatLastSeen(time: unknown): string {
  const number = asFiniteNumber(time);
  if (!number) return asText(time) ?? NONE;
  const at = new Date(number < 1e11 ? number * 1000 : number);
  if (Number.isNaN(at.getTime())) return NONE;
  const date = [at.getFullYear(), ...[at.getMonth() + 1, at.getDate()].map(twoDigits)].join('-');
  return `${date} ${[at.getHours(), at.getMinutes()].map(twoDigits).join(':')}`;
}

export function toUiItem(record: MemberDeviceRecord): DeviceUiItem {
  const maskedDeviceId = maskDeviceId(record.deviceId);
  return {
    authorizationId: record.authorizationId,
    name: asText(record.displayName) ?? maskedDeviceId,
    platform: asText(record.platform) ?? NONE,
    appVersion: asText(record.appVersion) ?? NONE,
    maskedDeviceId,
    lastActive: formatLastSeen(record.lastSeenAt),
    isCurrent: record.currentDevice === true,
  };
}

/** The devices that may use the account now, in the service's order. */
export function readDevices(data: unknown): DeviceUiItem[] {
  const records = asList(data).map(asRecord);
  return records.flatMap((record) => {
    const authorizationId = asTextOrNumber(record?.['authorizationId'])?.toString();
    return authorizationId && record?.['status'] !== 'revoked' ? [toUiItem({ ...record, authorizationId })] : [];
  });
}
