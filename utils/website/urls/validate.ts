import { parseUrl } from '@/utils/common/check';

const WEBSITE_URLS_MAX = 10;
const WEBSITE_URL_MAX_LENGTH = 2048;
const HOST_MAX_LENGTH = 253;
const LABEL_MAX_LENGTH = 63;

type WebsiteUrlsCheck = { ok: true; urls: string[] } | { ok: false; reason: string };

interface Entry {
  url: URL;
  /** The host part as written, up to the path, and what follows it. */
  authority: string;
  rest: string;
  labels: readonly string[];
}

const isPlainHost = (host: string) => /^[a-z0-9.-]*$/.test(host);
const isNumeric = (host: string) => /(^|\.)(\d+|0x[0-9a-f]+)$/.test(host);

/** Faults in the order in which they are reported. URL parsing forgives much, so the text as written counts too. */
const FAULTS: readonly (readonly [reason: string, isAtFault: (entry: Entry) => boolean])[] = [
  ['credentials', ({ url, authority }) => authority.includes('@') || url.username !== '' || url.password !== ''],
  ['host_ipv6', ({ authority }) => authority.startsWith('[')],
  ['port', ({ url, authority }) => authority.includes(':') || url.port !== ''],
  ['search', ({ url, rest }) => rest.includes('?') || url.search !== ''],
  ['hash', ({ url, rest }) => rest.includes('#') || url.hash !== ''],
  ['pathname', ({ url, rest }) => !['', '/'].includes(rest) || url.pathname !== '/'],
  ['host_ipv4', ({ url, authority }) => isNumeric(authority.toLowerCase()) || isNumeric(url.hostname)],
  ['host_charset', ({ url, authority }) => url.hostname !== authority.toLowerCase() || !isPlainHost(url.hostname)],
  ['host_too_long', ({ url }) => url.hostname.length > HOST_MAX_LENGTH],
  ['host_labels', ({ labels }) => labels.length < 2 || labels.includes('')],
  ['host_label_too_long', ({ labels }) => labels.some((label) => label.length > LABEL_MAX_LENGTH)],
  ['host_label_hyphen', ({ labels }) => labels.some((label) => label.startsWith('-') || label.endsWith('-'))],
];

/** The origin of an official web site, or the reason why the entry is none. */
function checkEntry(value: unknown): { origin: string } | { reason: string } {
  if (typeof value !== 'string') return { reason: 'not_string' };
  if (value.length > WEBSITE_URL_MAX_LENGTH) return { reason: 'too_long' };
  if (!/^[\x21-\x7e]*$/.test(value)) return { reason: 'non_ascii' };
  const url = parseUrl(value);
  if (!url) return { reason: 'unparseable' };
  if (url.protocol !== 'https:') return { reason: 'protocol' };
  const [, authority, rest] = /^https:\/\/([^/?#\\]*)(.*)$/i.exec(value) ?? [];
  if (authority === undefined || rest === undefined) return { reason: 'shape' };
  const entry = { url, authority, rest, labels: url.hostname.split('.') };
  const fault = FAULTS.find(([, isAtFault]) => isAtFault(entry));
  return fault ? { reason: fault[0] } : { origin: `https://${url.hostname}` };
}

/** Accepts a list only when every entry is the bare https origin of a named host. */
export function validateWebsiteUrls(value: unknown): WebsiteUrlsCheck {
  const refuse = (reason: string) => ({ ok: false, reason }) as const;
  if (value === undefined) return refuse('absent');
  if (!Array.isArray(value)) return refuse('not_array');
  if (value.length === 0) return refuse('empty');
  if (value.length > WEBSITE_URLS_MAX) return refuse('too_many');
  const urls: string[] = [];
  for (const [at, item] of value.entries()) {
    const entry = checkEntry(item);
    if ('reason' in entry) return refuse(`item${at}_${entry.reason}`);
    urls.push(entry.origin);
  }
  return { ok: true, urls };
}
