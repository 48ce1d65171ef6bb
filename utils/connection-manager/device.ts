import { deviceManagerModule } from '@/platform/native-modules';
import { asText } from '@/utils/common/check';
import { getUserIdFromToken } from '@/utils/credentials/jwt';
import { tokenManager } from '@/utils/credentials/token-manager';

/** Who is connected where. */
export interface ConnectionContext {
  userId: number;
  deviceId: string;
  nodeId: number;
}

/** The id by which the backend counts this device among those that are connected. */
export async function getDeviceId(): Promise<string> {
  const deviceId = asText(await deviceManagerModule()?.getDeviceId?.());
  if (!deviceId) throw new Error('the native part names no device id');
  return deviceId;
}

/** The token's user counts; the caller's serves when the token names none. */
export async function resolveContext(userId: number, nodeId: number): Promise<ConnectionContext> {
  const deviceId = await getDeviceId();
  const token = await tokenManager.getToken();
  return { userId: (token && getUserIdFromToken(token)) || userId, deviceId, nodeId };
}

/** The body of a ticket request and of a device report. */
export function withPlatform(context: ConnectionContext): ConnectionContext & { platform: string } {
  return { ...context, platform: asText(deviceManagerModule()?.getPlatform?.()) ?? 'android' };
}
