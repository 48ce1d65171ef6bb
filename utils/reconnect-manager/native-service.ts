import { boxModule } from '@/platform/native-modules';
import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { readTunnelAlive } from '@/utils/tunnel/alive';

/** What the native VPN service last said of itself. */
export interface NativeAliveSnapshot {
  isConnected: boolean;
  tunMtu: number;
  takenAt: number;
}

type Question = 'startAliveHeartbeat' | 'stopAliveHeartbeat' | 'captivePortalEndpointsDownHint';

/** Null when the build lacks the operation or it fails: the supervisor can do without each of them. */
export async function askNative(question: Question): Promise<unknown> {
  try {
    return (await boxModule()?.[question]?.()) ?? null;
  } catch (error) {
    logApp('warn', `[ReconnectManager] ${question} failed`, { error: errorMessage(error) });
    return null;
  }
}

/** Null without an answer. */
export const isNativeServiceRunning = async (): Promise<boolean | null> => (await readTunnelAlive())?.isRunning ?? null;
