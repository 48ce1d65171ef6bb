import { PROBE_SITE_HOSTS, VIDEO_CDN_DOMAIN } from '@/settings/content-probe';
import { LIVESTREAM_REACH_SITES_FALLBACK } from '@/settings/content-reach';
import { TELEGRAM_HOSTS, WHATSAPP_HOSTS } from '@/settings/messaging';
import { SPEED_TEST_HOST } from '@/settings/speed-test';

const { search, video, ...sites } = PROBE_SITE_HOSTS;
/** The app looks at these before a connect too. */
const ALSO_ASKED_DIRECTLY: readonly string[] = [search.host, video.host];

const PROBED: readonly string[] = [
  ...Object.values(sites).map(({ host }) => host),
  ...Object.values(WHATSAPP_HOSTS),
  ...Object.values(TELEGRAM_HOSTS),
  ...LIVESTREAM_REACH_SITES_FALLBACK.map(({ host }) => host),
  SPEED_TEST_HOST,
];

/** Whether only a measurement of the tunnel's content asks this host, so that nobody may ask it without one. */
export const isContentProbed = (host: string): boolean =>
  !ALSO_ASKED_DIRECTLY.includes(host) && (PROBED.includes(host) || host.endsWith(`.${VIDEO_CDN_DOMAIN}`));
