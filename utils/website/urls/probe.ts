import { httpRequest } from '@/platform/http';
import { startDeadline } from '@/utils/common/deadline';

const WEBSITE_PROBE_EACH_MS = 3000;
const WEBSITE_PROBE_TOTAL_MS = 3500;

export type WebsiteProbe = (origin: string, signal: AbortSignal) => Promise<string>;

interface WebsiteProbePass {
  /** Position of the first site in list order that answered, or null. */
  index: number | null;
  results: readonly string[];
}

const hasAnswered = (result: string) => result.startsWith('ok_');

/** Tells how a site answers: "ok_" or "http_" with its status, "network" or "timeout". */
export async function probeWebsiteUrl(origin: string, signal?: AbortSignal): Promise<string> {
  const deadline = startDeadline(WEBSITE_PROBE_EACH_MS, signal);
  try {
    const { status } = await httpRequest(`${origin}/`, {
      headers: { 'Cache-Control': 'no-cache' },
      signal: deadline.signal,
    });
    // A page that is missing or forbidden still proves that the site can be reached.
    return `${status < 500 ? 'ok' : 'http'}_${status}`;
  } catch {
    return deadline.signal.aborted ? 'timeout' : 'network';
  } finally {
    deadline.cancel();
    deadline.end();
  }
}

/** Probes all sites at once. A slow site wins over a faster one that stands after it. */
export function probeWebsiteUrls(origins: readonly string[], probe: WebsiteProbe): Promise<WebsiteProbePass> {
  const controller = new AbortController();
  const results = origins.map(() => 'pending');
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      const index = results.findIndex(hasAnswered);
      resolve({ index: index < 0 ? null : index, results: [...results] });
      controller.abort();
    };
    const timer = setTimeout(end, WEBSITE_PROBE_TOTAL_MS);
    const settle = (at: number, result: string) => {
      results[at] = result;
      const decisive = results.find((one) => one === 'pending' || hasAnswered(one));
      if (decisive !== 'pending') end();
    };
    origins.forEach((origin, at) => {
      probe(origin, controller.signal).then(
        (result) => settle(at, result),
        () => settle(at, 'network'),
      );
    });
  });
}
