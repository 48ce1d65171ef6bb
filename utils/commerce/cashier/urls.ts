import { isDiskHost } from '@/platform/http';
import { urlOrigin } from '@/utils/commerce/order-view';

const SCHEME = /^([a-z][a-z\d+.-]*):/i;
const BASE64_IMAGE = /^data:image\/[a-z+.-]+;base64,/i;
const LOGGED_SCHEME_LENGTH = 24;

/** A blocked address is named by its scheme alone: the rest of it may hold the payment's secrets. */
type CashierNav = { kind: 'allow' } | { kind: 'blocked'; host: string };

export function urlHost(url: string): string | null {
  return urlOrigin(url)?.replace(/^https?:\/\/|:\d+$/g, '') ?? null;
}

export function classifyCashierNav(url: string): CashierNav {
  if (url === 'about:blank' || urlOrigin(url) !== null) return { kind: 'allow' };
  const scheme = SCHEME.exec(url)?.[1]?.toLowerCase();
  return { kind: 'blocked', host: scheme?.slice(0, LOGGED_SCHEME_LENGTH) ?? 'invalid' };
}

/** A page can make the app fetch only what comes from the page's own origin. */
export function classifyQrSrc(src: string, pageOrigin: string | null): 'data' | 'download' | 'blocked' | 'unsupported' {
  if (BASE64_IMAGE.test(src)) return 'data';
  const origin = urlOrigin(src);
  if (origin === null) return 'unsupported';
  // The page may have moved to such a host itself. The member would share his own log as a picture.
  return origin === pageOrigin && !isDiskHost(urlHost(src) ?? '') ? 'download' : 'blocked';
}
