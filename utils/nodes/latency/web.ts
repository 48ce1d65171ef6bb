import { HttpFailure, httpRequest } from '@/platform/http';
import type { Clock } from '@/utils/common/clock';
import { startDeadline } from '@/utils/common/deadline';

const HTTP_LATENCY_TIMEOUT_MS = 5_000;

/** The time until a host answers a request, whatever it answers; null when it does not. */
export async function measureLatencyWeb(
  scheme: 'https' | 'http',
  host: string,
  port: number,
  clock: Clock,
): Promise<number | null> {
  const deadline = startDeadline(HTTP_LATENCY_TIMEOUT_MS, undefined, clock);
  const startedAt = clock.now();
  const elapsed = () => Math.max(0, clock.now() - startedAt);
  const authority = host.includes(':') ? `[${host}]` : host;
  try {
    const request = { signal: deadline.signal, redirect: 'error', cleartext: scheme === 'http' } as const;
    await httpRequest(`${scheme}://${authority}:${port}/`, request);
    return elapsed();
  } catch (error) {
    // A refused redirect was an answer too.
    return error instanceof HttpFailure && error.kind === 'redirect' ? elapsed() : null;
  } finally {
    // The answer is enough: its body may be a whole web page.
    deadline.cancel();
    deadline.end();
  }
}
