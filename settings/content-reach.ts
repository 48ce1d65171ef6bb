/** Live-streaming sites that smart routing sends through the tunnel and that a connection is measured with. */
export const LIVESTREAM_REACH_SITES_FALLBACK = [
  { label: '8k-1', host: 'live.nicovideo.jp', expectedBlocked: false },
  { label: '8k-3', host: 'www.showroom-live.com', expectedBlocked: false },
  { label: '8k-4', host: 'twitcasting.tv', expectedBlocked: false },
  { label: '8k-5', host: 'whowatch.tv', expectedBlocked: false },
  { label: '8k-6', host: 'www.mirrativ.com', expectedBlocked: false },
  { label: '8k-7', host: 'www.twitch.tv', expectedBlocked: true },
  { label: '8k-8', host: 'kick.com', expectedBlocked: true },
  { label: '321-1', host: 'www.bigo.tv', expectedBlocked: false },
  { label: '321-2', host: 'www.nimo.tv', expectedBlocked: false },
  { label: '321-3', host: 'www.sooplive.com', expectedBlocked: false },
  { label: '321-4', host: 'chzzk.naver.com', expectedBlocked: false },
  { label: '321-5', host: '17.live', expectedBlocked: false },
  { label: '321-6', host: 'trovo.live', expectedBlocked: false },
  { label: '321-7', host: 'rumble.com', expectedBlocked: false },
  { label: '321-8', host: 'www.dailymotion.com', expectedBlocked: false },
  { label: '66-1', host: 'vimeo.com', expectedBlocked: false },
  { label: '66-2', host: 'dlive.tv', expectedBlocked: false },
  { label: '66-3', host: 'www.youtube.com', expectedBlocked: true },
] as const;

/** Sites that the routing rules know by their registrable domain; the last one is the service's own. */
export const VPN93_FIVE_SITE_SUFFIXES = [
  'youtube.com',
  'google.com',
  'wikipedia.org',
  'github.com',
  'telegram.org',
  'dailymotion.com',
  'veltrane.test',
] as const;

/** Names the routing rule data that ships with the build. */
export const VPN93_RULE_DATA_FP = 'bd033df0639cb01d';
