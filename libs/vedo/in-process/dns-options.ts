import { MAIN_URLTEST_GROUP } from '@/settings/engine';
import { asFiniteNumber, asList, asRecord } from '@/utils/common/check';
import { fnv1aOfText } from '@/utils/common/hash';
import { mulberry32 } from '@/utils/common/seeded-random';
import { logApp } from '@/utils/logger';
import { textList, trimmed } from '../profile/config-values';
import { compactOdohConfig } from '../profile/oblivious-dns';

export interface DnsTransportEntry {
  type: string;
  server: string;
  port?: number | undefined;
  path?: string | undefined;
  tag?: string | undefined;
  detour: string;
}

const TRANSPORT_TYPES = ['https', 'h3', 'tls', 'quic', 'udp', 'tcp'];
const TYPE_IN_FRONT = new Map([
  ['doh3-first', 'h3'],
  ['doq-first', 'quic'],
  ['doh-first', 'https'],
]);

function readTransport(element: unknown): DnsTransportEntry[] {
  const entry = asRecord(element) ?? {};
  const type = trimmed(entry.type)?.toLowerCase() ?? '';
  const server = trimmed(entry.server);
  if (!TRANSPORT_TYPES.includes(type) || !server) return [];
  if (trimmed(entry.detour) === 'direct') {
    const message = '[VPN-73] BO dnsTransports leg requested detour:direct — coerced to proxy (GFW-safe)';
    logApp('warn', message, { server, type });
  }
  const given = asFiniteNumber(entry.port) ?? 0;
  const port = given >= 1 && given < 65_536 ? Math.floor(given) : undefined;
  return [{ type, server, port, path: trimmed(entry.path), tag: trimmed(entry.tag), detour: MAIN_URLTEST_GROUP }];
}

/** A node's own resolvers. They are always asked through the tunnel. */
export function buildDnsTransportEntries(list: unknown): DnsTransportEntry[] | undefined {
  const entries = asList(list).flatMap(readTransport);
  return entries.length > 0 ? entries : undefined;
}

/** The entries are their own seed, so that one node always gets one order. */
function shuffled(entries: readonly DnsTransportEntry[]): DnsTransportEntry[] {
  const next = mulberry32(fnv1aOfText(entries.map(({ tag, type, server }) => tag ?? `${type}:${server}`).join('')));
  const order = [...entries];
  for (let at = order.length - 1; at > 0; at--) {
    const other = Math.floor(next() * (at + 1));
    const [last, drawn] = [order[at], order[other]];
    if (last && drawn) [order[at], order[other]] = [drawn, last];
  }
  return order;
}

/** An order that is not known keeps the entries as they are, as "fixed" does. */
export function applyDnsTransportOrder(entries: readonly DnsTransportEntry[] | undefined, order: string) {
  if (!entries) return undefined;
  if (order === 'random') return shuffled(entries);
  const first = TYPE_IN_FRONT.get(order);
  return [...entries.filter(({ type }) => type === first), ...entries.filter(({ type }) => type !== first)];
}

export function buildOdohServerConfig(odoh: unknown) {
  const urls = compactOdohConfig({ odoh });
  return urls && { enabled: true, proxyUrl: urls.pu, targetUrl: urls.tu };
}

export const parseDisabledDohProviders = (dnsProviders: unknown): string[] =>
  textList(asRecord(dnsProviders)?.disabled);
