import { DOH_RESOLVER_HOSTS } from '@/settings/discovery';
import { configuredApiHostNames, runtimeRecord } from '@/utils/backend/runtime-config';
import { asList, asTrimmedText, parseUrl } from '@/utils/common/check';

const MANIFEST_HOSTS_MAX = 8;

/** The host of a host name or URL, unless it is this machine or comes with credentials. */
function normalizedHostname(text: string): string | null {
  const url = parseUrl(text.includes('://') ? text.trim() : `https://${text.trim()}`);
  if (!url || url.username || url.password) return null;
  const host = url.hostname.toLowerCase();
  return host === '' || host === 'localhost' || host.endsWith('.localhost') ? null : host;
}

function isOneOf(hosts: readonly string[], url: URL): boolean {
  return hosts.map(normalizedHostname).includes(url.hostname.toLowerCase());
}

function manifestHosts(): string[] {
  const { dh } = runtimeRecord();
  return asList(dh).map(asTrimmedText).filter((host) => host !== null).slice(0, MANIFEST_HOSTS_MAX);
}

/** Whether the backend itself answers at this address; only it may see a member's token. */
export function isBackendUrl(text: string): boolean {
  const url = parseUrl(text);
  return url?.protocol === 'https:' && isOneOf(configuredApiHostNames(), url);
}

/** Whether DNS may be asked here: at a known public resolver or at the backend. */
export function isAllowedDohEndpoint(text: string): boolean {
  const url = parseUrl(text);
  return url?.protocol === 'https:' && isOneOf([...DOH_RESOLVER_HOSTS, ...configuredApiHostNames()], url);
}

export function allowedManifestUrl(text: string): boolean {
  const url = parseUrl(text);
  if (url?.protocol !== 'https:' || url.username || url.password || url.hash) return false;
  return isOneOf([...configuredApiHostNames(), ...manifestHosts()], url);
}

/** Whether a reply comes from the address that was asked. Some clients follow redirects without a word. */
export function isSameAddress(a: string, b: string): boolean {
  return parseUrl(a)?.href === parseUrl(b)?.href;
}
