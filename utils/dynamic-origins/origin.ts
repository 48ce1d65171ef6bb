/** URL parsing drops the default port, so the text itself is asked. */
function namesPort(text: string): boolean {
  const [authority = ''] = text.trim().replace(/^https:[/\\]*/i, '').split(/[/\\?#]/);
  return /:\d*$/.test(authority);
}

/** "https://" and the host of a bare https origin; null for anything else. */
export function normalizeOrigin(value: unknown): string | null {
  if (typeof value !== 'string' || /[?#]/.test(value) || namesPort(value)) return null;
  try {
    const { protocol, username, password, port, pathname, hostname } = new URL(value);
    const isBare = protocol === 'https:' && !username && !password && !port && ['', '/'].includes(pathname);
    return isBare && hostname ? `https://${hostname.toLowerCase()}` : null;
  } catch {
    return null; // No URL, no origin.
  }
}
