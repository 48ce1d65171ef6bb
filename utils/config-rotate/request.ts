/*
 * Asks the backend for a new configuration and accepts the reply only if it confirms the change.
 */
import { apiFetch } from '@/utils/api-interceptor';
import { asRecord, asTextOrNumber } from '@/utils/common/check';

export const PLATFORM = 'android';

interface RotationResult {
  rotated: true;
  platform: typeof PLATFORM;
  configVersion: string | number | null;
  bumpedAt: string | number | null;
}

/** Has the backend make the user's connection configuration anew. */
export async function rotateVpnConfig(userId: number): Promise<RotationResult> {
  // Refuses NaN, infinity, zero and negative ids before anything is sent.
  if (!Number.isFinite(userId) || userId <= 0) throw new Error('rotateVpnConfig: requires a positive userId');
  const data = asRecord(await apiFetch('/api/client/vpn-config-rotate', { platform: PLATFORM }));
  // The fields may lie under `data` or at the top of the reply.
  const record = asRecord(data?.['data']) ?? data;
  // Only a literal true confirms; an empty reply or "true" as text throws.
  if (record?.['rotated'] !== true) throw new Error('伺服器未確認配置已更新');
  return {
    rotated: true,
    platform: PLATFORM,
    configVersion: asTextOrNumber(record['configVersion']),
    bumpedAt: asTextOrNumber(record['bumpedAt']),
  };
}
