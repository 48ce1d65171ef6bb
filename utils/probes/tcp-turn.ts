import { createQueue } from '@/platform/in-order';
import type { OpenTunnelTcp } from '@/platform/native-modules';

const queues = new WeakMap<OpenTunnelTcp, ReturnType<typeof createQueue>>();

/**
 * A phone makes two raw connection attempts at a time, and a third waits unseen while its caller's
 * timer runs: a sound tunnel would look broken. So whoever measures with them takes a turn, starts
 * at most two attempts and their timers inside it, and holds it until they have ended.
 */
export function inTcpTurn<T>(open: OpenTunnelTcp, attempts: () => Promise<T>): Promise<T> {
  const queue = queues.get(open) ?? createQueue();
  queues.set(open, queue);
  return queue(attempts);
}
