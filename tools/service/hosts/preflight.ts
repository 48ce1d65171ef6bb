import {
  CAPTIVE_CHECK_HOST,
  SEARCH_SITE_URL,
  TCP_PROBE_TARGET_IP,
  VIDEO_SITE_DOMAIN,
  VIDEO_SITE_URL,
} from '@/settings/preflight';
import type { Stage } from './stage';

/** What the preflight asks beside the resolvers and the trace page. */
export function playPreflightHosts({ play }: Stage): void {
  play([SEARCH_SITE_URL, VIDEO_SITE_URL], ({ host }) => ({ status: 200, body: `This is where ${host} would be.` }));
  play(VIDEO_SITE_DOMAIN, () => ({ status: 301, headers: { location: `${VIDEO_SITE_URL}/` } }));
  play(CAPTIVE_CHECK_HOST, () => ({ status: 204 }));
  // Its certificate is made out to names, not to the address.
  play(TCP_PROBE_TARGET_IP, () => 'tls');
}
