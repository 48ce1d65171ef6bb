import { asList, asRecord, asText } from '@/utils/common/check';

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

export function toUiItem(record: MemberDeviceRecord): DeviceUiItem {
  const maskedDeviceId = maskDeviceId(record.deviceId);
  return {
    authorizationId: record.authorizationId,
    name: asText(record.displayName) ?? maskedDeviceId,
    platform: asText(record.platform) ?? NONE,
    appVersion: asText(record.appVersion) ?? NONE,
    maskedDeviceId,
    lastActive: asText(record.lastSeenAt) ?? NONE,
    isCurrent: record.currentDevice === true,
  };
}

/** The devices that may use the account now, in the service's order. */
export function readDevices(data: unknown): DeviceUiItem[] {
  const records = asList(data).map(asRecord);
  return records.flatMap((record) => {
    const authorizationId = asText(record?.['authorizationId']);
    return authorizationId && record?.['status'] !== 'revoked' ? [toUiItem({ ...record, authorizationId })] : [];
  });
}
