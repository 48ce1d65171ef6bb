import { boxModule } from '@/platform/native-modules';
import { asRecord } from '@/utils/common/check';
import { systemClock, type Clock } from '@/utils/common/clock';
import { within } from '@/utils/common/deadline';

const ANSWER_TIMEOUT_MS = 2_000;
/** A service that restarts is back by then. */
export const SURELY_GONE_MS = 2_500;

/** What the phone's VPN service says of itself. Unlike the engine's status, it holds while the engine restarts. */
export interface TunnelAlive {
  isRunning: boolean;
  isConnected: boolean;
}

/** Null when nobody tells, which says nothing about the tunnel. Never rejects. */
export async function readTunnelAlive(
  clock: Clock = systemClock,
  timeoutMs = ANSWER_TIMEOUT_MS,
): Promise<TunnelAlive | null> {
  try {
    const asked = Promise.resolve(boxModule()?.getNativeVpnAliveState?.());
    const answer = asRecord(await within(asked, timeoutMs, null, clock));
    return answer && { isRunning: answer['isRunning'] === true, isConnected: answer['isConnected'] === true };
  } catch {
    return null;
  }
}

/** The system, or another VPN, has certainly ended the tunnel. Ask before you take its place or send through it. */
export const isTunnelGone = async (clock?: Clock): Promise<boolean> =>
  (await readTunnelAlive(clock))?.isRunning === false;
