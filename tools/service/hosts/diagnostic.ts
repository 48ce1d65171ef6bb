/*
 * Answers for the diagnostic's endpoints from a table of open ports, and for two well-known sites
 * with redirects. Host, port and forwarded scheme together decide between an empty 404, which
 * shows that the port answers, and a transport fault.
 */
import { PROBE_SITE_HOSTS } from '@/settings/content-probe';
import {
  CDN_HOST,
  DIRECT_ENDPOINT_ADDRESS,
  GFW_WELL_KNOWN_TARGETS,
  SECOND_ENDPOINT_HOST,
  TLS_ENDPOINT_HOST,
} from '@/settings/full-diagnostic';
import type { Stage } from './stage';

const OPEN_PORTS: Record<string, { plain?: number[]; tls?: number[] }> = {
  [DIRECT_ENDPOINT_ADDRESS]: { plain: [10137] },
  [TLS_ENDPOINT_HOST]: { tls: [443, 2083, 2087, 8443] },
  [SECOND_ENDPOINT_HOST]: { tls: [443] },
  [CDN_HOST]: { plain: [80] },
};

/** What the full diagnostic asks beside the resolvers: the service's endpoints, port by port, and two blocked sites. */
export function playDiagnosticHosts({ play }: Stage): void {
  play(Object.keys(OPEN_PORTS), ({ host, port, header }) => {
    const { plain = [], tls = [] } = OPEN_PORTS[host] ?? {};
    const isPlain = header('x-forwarded-proto') === 'http';
    // The wrong scheme on an open port is a fault: HTTPS to 10137 ends in "tls", plain HTTP to 443
    // in "drop".
    if (plain.includes(port)) return isPlain ? { status: 404 } : 'tls';
    if (tls.includes(port)) return isPlain ? 'drop' : { status: 404 };
    return 'refused';
  });

  // Taken by position, so the order of that list matters.
  const [search, microblog] = GFW_WELL_KNOWN_TARGETS;
  const movedTo = (host: string) => () => ({ status: 301, headers: { location: `https://${host}/` } });
  play(search.url, movedTo(PROBE_SITE_HOSTS.search.host));
  play(microblog.url, movedTo(PROBE_SITE_HOSTS.microblog.host));
}
