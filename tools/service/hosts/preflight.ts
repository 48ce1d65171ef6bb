import { CAPTIVE_CHECK_HOST, TCP_PROBE_TARGET_IP, VIDEO_SITE_DOMAIN, VIDEO_SITE_URL } from '@/settings/preflight';
import type { Stage } from './stage';

/** What the preflight asks beside the sites, the resolvers and the trace page. */
export function playPreflightHosts({ play }: Stage): void {
  play(VIDEO_SITE_DOMAIN, () => ({ status: 301, headers: { location: `${VIDEO_SITE_URL}/` } }));
  play(CAPTIVE_CHECK_HOST, () => ({ status: 204 }));
  // Its certificate is made out to names, not to the address.
  play(TCP_PROBE_TARGET_IP, () => 'tls');
}
