import { boxModule } from '@/platform/native-modules';
import { asRecord, errorMessage } from '@/utils/common/check';
import { within } from '@/utils/common/deadline';
import { logApp } from '@/utils/logger';

const ANSWER_TIMEOUT_MS = 2_000;

/** What the native VPN service last said of itself. */
export interface NativeAliveSnapshot {
  isConnected: boolean;
  tunMtu: number;
  takenAt: number;
}

type Question =
  'startAliveHeartbeat' | 'stopAliveHeartbeat' | 'captivePortalEndpointsDownHint' | 'getNativeVpnAliveState';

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
export async function isNativeServiceRunning(): Promise<boolean | null> {
  const answer = asRecord(await within(askNative('getNativeVpnAliveState'), ANSWER_TIMEOUT_MS, null));
  return answer && answer.isRunning === true;
}
