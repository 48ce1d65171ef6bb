/** Scheme, host and port of an http address, or null when the text is none. */
export function originOf(url: string): string | null {
  return /^https?:\/\/[^/?#]+/i.exec(url)?.[0] ?? null;
}

export function hostnameOf(url: string): string {
  return /^https?:\/\/([^/:?#]*)/i.exec(url)?.[1] ?? '';
}

export function isAbsolute(target: string): boolean {
  return /^https?:\/\//i.test(target);
}

export function withLeadingSlash(path: string): string {
  return path.startsWith('/') ? path : `/${path}`;
}
