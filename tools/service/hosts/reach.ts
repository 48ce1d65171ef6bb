/*
 * Gives messaging and livestream hosts a small HTML page titled with the host's own name. The
 * hosts come from fixed settings and from the client configuration, joined into one list, and
 * those that the content probe's settings name are left out.
 */
import { PROBE_SITE_HOSTS } from '@/settings/content-probe';
import { LIVESTREAM_REACH_SITES_FALLBACK, VPN93_FIVE_SITE_SUFFIXES } from '@/settings/content-reach';
import { TELEGRAM_HOSTS, WHATSAPP_HOSTS } from '@/settings/messaging';
import type { Stage } from './stage';

/** The messaging and livestream hosts. Each has a title of its own: a shared one would read as a filter's page. */
export function playReachHosts({ play, state }: Stage): void {
  const { fiveSites, livestreamReachSites } = state.clientConfig.contentReach;
  // Put together once, at set-up: a site that joins the configuration later gets no page here.
  const hosts = [
    ...Object.values(WHATSAPP_HOSTS),
    ...Object.values(TELEGRAM_HOSTS),
    ...VPN93_FIVE_SITE_SUFFIXES.map((suffix) => `www.${suffix}`),
    ...[...LIVESTREAM_REACH_SITES_FALLBACK, ...fiveSites, ...livestreamReachSites].map(({ host }) => host),
  ];
  const hasOwnPage = (host: string) => Object.values(PROBE_SITE_HOSTS).some((site) => site.host === host);

  play(
    hosts.filter((host) => !hasOwnPage(host)),
    ({ host }) => ({
      status: 200,
      headers: { 'content-type': 'text/html; charset=utf-8' },
      body: `<!doctype html><title>${host}</title><p>This is where ${host} would be.`,
    }),
  );
}
