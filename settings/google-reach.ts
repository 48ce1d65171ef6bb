import { PROBE_SITE_HOSTS, VIDEO_CDN_DOMAIN } from './content-probe';

/** Answers 204 to anyone who reaches Google at all. */
export const GOOGLE_CONNECTIVITY_CHECK_URL = 'https://connectivitycheck.gstatic.com/generate_204';

const { search, video } = PROBE_SITE_HOSTS;

export const GOOGLE_SEARCH_PAGE = { url: `https://${search.host}/`, domain: search.label };
export const GOOGLE_VIDEO_PAGE = { url: `https://${video.host}/`, domain: video.label };

/** What these resolve to for the app is later set against what the member's own apps dial. */
export const GOOGLE_VIDEO_HOSTS = [`m.${video.label}`, video.host, video.label, VIDEO_CDN_DOMAIN] as const;
