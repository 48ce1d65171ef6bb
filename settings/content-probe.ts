/** The public hosts that tell whether real content comes through a tunnel. */

/** Three edges of one group of the video CDN. They come and go: check them before a release. */
export const VIDEO_EDGE_HOSTS = [
  'rr1---sn-a5mekn6d.googlevideo.com',
  'rr2---sn-a5mekn6d.googlevideo.com',
  'rr3---sn-a5mekn6d.googlevideo.com',
] as const;
export const VIDEO_CDN_DOMAIN = 'googlevideo.com';
export const SEARCH_DOMAIN = 'google.com';
/** The parent of the player API's host. */
export const SEARCH_API_DOMAIN = 'googleapis.com';
/** A public video that stays. */
export const PROBE_VIDEO_ID = 'dQw4w9WgXcQ';

/** `label` is the name that members see; the real page holds `words`, in any case. */
export const PROBE_SITE_HOSTS = {
  search: { host: 'www.google.com', label: SEARCH_DOMAIN, words: ['google'] },
  video: { host: 'www.youtube.com', label: 'youtube.com', words: ['youtube', 'ytimg'] },
  microblog: { host: 'x.com', label: 'x.com', words: ['twitter', 'x.com'] },
  codeHost: { host: 'github.com', label: 'github.com', words: ['github'] },
  forum: { host: 'www.reddit.com', label: 'reddit.com', words: ['reddit'] },
  videoEdge: { host: VIDEO_EDGE_HOSTS[0], label: VIDEO_CDN_DOMAIN, words: [] },
  updates: { host: 'redirector.gvt1.com', label: 'gvt1.com', words: ['google', 'gvt1', 'edgedl'] },
  thumbnails: { host: 'i.ytimg.com', label: 'i.ytimg.com', words: [] },
  playerApi: {
    host: 'youtubei.googleapis.com',
    label: 'youtubei.googleapis.com',
    words: ['google', 'youtube', 'error'],
  },
} as const;

/** The domains of the search engine and its video site. */
export const GOOGLE_SITE_FAMILIES: readonly string[] = [
  VIDEO_CDN_DOMAIN,
  'youtube-nocookie.com',
  'youtubekids.com',
  'youtube.com',
  SEARCH_API_DOMAIN,
  'googleusercontent.com',
  'gstatic.com',
  'ggpht.com',
  'ytimg.com',
  'gvt1.com',
  'youtu.be',
  SEARCH_DOMAIN,
];

/** Every domain that reports group hosts under. */
export const A2_SITE_FAMILY_SUFFIXES: readonly string[] = Object.freeze([
  ...GOOGLE_SITE_FAMILIES,
  'github.com',
  'reddit.com',
  'x.com',
]);

/** Where the video site and the search engine send a visitor whom they do not trust yet. */
export const CONSENT_HOSTS = ['consent.youtube.com', 'consent.google.com'] as const;
