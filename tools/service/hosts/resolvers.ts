import { GOOGLE_SITE_FAMILIES } from '@/settings/content-probe';
import { DOH_RESOLVER_HOSTS } from '@/settings/discovery';
import { DNS_CONTROL_DOMAIN } from '@/settings/preflight';
import {
  C13_SECONDARY_DOH_ALT_PORT_ENDPOINTS,
  DEFAULT_DOH_ENDPOINTS,
  F4_CONTROL_DOH_ENDPOINTS,
} from '@/settings/resolvers';
import type { Host, Stage } from './stage';

const A_RECORD = 1;
const NO_SUCH_NAME = 3;

const isUnder = (name: string, domain: string) => `.${name}`.endsWith(`.${domain}`);

/** The public resolvers: addresses of the played hosts, and the discovery record. */
export function playResolvers({ play, isPlayed, state }: Stage) {
  let forged: { name: string; addresses: readonly string[]; resolver?: string }[] = [];

  function trueAddresses(name: string): string[] {
    if (GOOGLE_SITE_FAMILIES.some((family) => isUnder(name, family))) return ['142.250.72.196'];
    if (isUnder(name, DNS_CONTROL_DOMAIN)) return ['104.16.132.229', '104.16.133.229'];
    return isPlayed(name) ? ['192.0.2.80'] : [];
  }

  const answerAddresses: Host = (request) => {
    if (request.query.get('type') !== 'A') return null;
    const name = request.query.get('name') ?? '';
    const forgery = forged.find((one) => one.name === name && (one.resolver ?? request.host) === request.host);
    const addresses = forgery?.addresses ?? trueAddresses(name);
    const Answer = addresses.map((data) => ({ name, type: A_RECORD, TTL: 60, data }));
    return { status: 200, body: Answer.length > 0 ? { Status: 0, Answer } : { Status: NO_SUCH_NAME } };
  };

  play(DOH_RESOLVER_HOSTS, state.discovery.resolve);
  play([...DEFAULT_DOH_ENDPOINTS, ...F4_CONTROL_DOH_ENDPOINTS, ...C13_SECONDARY_DOH_ALT_PORT_ENDPOINTS], (request) => {
    // Under this path a resolver speaks JSON only to those who ask for it.
    const isRefused = request.path === '/dns-query' && request.header('accept') !== 'application/dns-json';
    return isRefused ? { status: 400 } : answerAddresses(request);
  });

  return {
    /** Gives a name other addresses, or none: at one resolver's host, or at all. Returns what ends it. */
    forge(name: string, addresses: readonly string[], resolver?: string): () => void {
      const forgery = { name, addresses, resolver };
      forged = [forgery, ...forged];
      return () => void (forged = forged.filter((one) => one !== forgery));
    },
  };
}
