import { parseUrl } from '@/utils/common/check';

/** URL parsing drops the default port, so the text itself is asked. */
function namesPort(text: string): boolean {
  const [authority = ''] = text.trim().replace(/^https:[/\\]*/i, '').split(/[/\\?#]/);
  return /:\d*$/.test(authority);
}

/** "https://" and the host of a bare https origin; null for anything else. */
export function normalizeOrigin(value: unknown): string | null {
  if (typeof value !== 'string' || /[?#]/.test(value) || namesPort(value)) return null;
  const url = parseUrl(value);
  if (!url) return null;
  const { protocol, username, password, port, pathname, hostname } = url;
  const isBare = protocol === 'https:' && !username && !password && !port && ['', '/'].includes(pathname);
  return isBare && hostname ? `https://${hostname.toLowerCase()}` : null;
}
