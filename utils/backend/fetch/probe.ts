import { currentBrand, versionCheckPath } from '@/utils/backend/runtime-config';
import { answerFault, routeFailure } from './answer';
import { startAttempt, type Attempt } from './attempt';
import { apiHeaders, readAppVersion } from './identity';
import { hostnameOf, withLeadingSlash } from './origin';

type ProbeEntry = { host: string; rttMs: number } | { host: string; fail: string };

interface ProbeResult {
  winner: { origin: string; rttMs: number } | null;
  /** One entry per origin, in the order given. */
  results: ProbeEntry[];
  probePathInvalid: boolean;
}

/** The path that a probe asks for, or null in a build without a version-check route. */
function probePath(): string | null {
  const path = withLeadingSlash(versionCheckPath('android', readAppVersion(), currentBrand()));
  return path.startsWith('/?') ? null : `${path}&_ts=${Date.now()}`;
}

async function probeFault({ reply: coming }: Attempt): Promise<string | null> {
  try {
    const reply = await coming;
    return reply.ok ? await answerFault(reply) : `http_${reply.status}`;
  } catch (error) {
    return routeFailure(error);
  }
}

/** Asks all origins at once for the version check; the first to answer wins, but a priority origin has some time to do so. */
export async function probeApiOrigins(
  origins: readonly string[],
  timeoutMs: number,
  priority: readonly string[],
  priorityWaitMs: number,
): Promise<ProbeResult> {
  const path = probePath();
  if (path === null) return { winner: null, results: [], probePathInvalid: true };
  const headers = apiHeaders();
  const attempts = new Map(origins.map((origin) => [origin, startAttempt(origin + path, { headers }, timeoutMs)]));
  const startedAt = Date.now();
  const ended = new Map<string, ProbeEntry>();
  const answered: { origin: string; rttMs: number }[] = [];

  let isWaitOver = false;

  const leader = () =>
    answered.find(({ origin }) => priority.includes(origin)) ??
    (isWaitOver || priority.every((origin) => ended.has(origin)) ? answered[0] : undefined);

  return new Promise((resolve) => {
    const wait = setTimeout(() => {
      isWaitOver = true;
      decide();
    }, priorityWaitMs);
    const decide = () => {
      const winner = leader() ?? null;
      if (!winner && ended.size < attempts.size) return;
      clearTimeout(wait);
      attempts.forEach((attempt, origin) => origin !== winner?.origin && attempt.abort());
      const results = origins.map((origin) => ended.get(origin) ?? { host: hostnameOf(origin), fail: 'cancelled' });
      resolve({ winner, results, probePathInvalid: false });
    };
    const follow = async (attempt: Attempt, origin: string) => {
      const fail = await probeFault(attempt);
      const host = hostnameOf(origin);
      const rttMs = Date.now() - startedAt;
      if (fail === null) answered.push({ origin, rttMs });
      ended.set(origin, fail === null ? { host, rttMs } : { host, fail });
      decide();
    };
    attempts.forEach((attempt, origin) => void follow(attempt, origin));
  });
}
