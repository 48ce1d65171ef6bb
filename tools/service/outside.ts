import { CONNECTIVITY_SITES } from '@/settings/connectivity';
import { DEVELOPMENT_MANIFEST_HOSTS, DEVELOPMENT_ORIGINS } from '@/settings/development';
import { DOH_RESOLVER_HOSTS } from '@/settings/discovery';
import { ORIGIN_MIRRORS } from '@/settings/origins';
import { DIRECT_JSON_IP_URLS, JSON_IP_URL, PLAIN_IP_URLS, TRACE_PAGE_URL } from '@/settings/public-ip';
import type { createBackend } from './backend';
import type { Reply, ServiceRequest } from './exchange';
import type { TransportFault } from './faults';
import { answerProbe } from './nodes';
import { PUBLISHED_API_ORIGINS, PUBLISHED_WEBSITES } from './published';

type Host = (request: ServiceRequest) => Promise<Reply> | Reply;

const answerPage: Host = ({ host }) => ({ status: 200, body: `This is where ${host} would be.` });

/** Plays the whole internet as far as the app knows it. Any other host does not resolve. */
export function createOutside({ answer, state }: ReturnType<typeof createBackend>) {
  const hosts = new Map<string, Host>();
  const play = (addresses: readonly string[], host: Host) => {
    for (const address of addresses) hosts.set(new URL(address).hostname, host);
  };
  play([...DEVELOPMENT_ORIGINS, ...PUBLISHED_API_ORIGINS], answer);
  play(Object.values(ORIGIN_MIRRORS).flat(), () => ({ status: 200, body: state.published.text() }));
  /** The node that the last ticket was for stands at the end of the tunnel. */
  const exitIp = () => {
    const nodeId = state.tickets.connections().at(-1)?.nodeId;
    return state.nodes.list.find((node) => node.nodeId === nodeId)?.probeIp ?? state.clientConfig.caller.ip;
  };
  const { fiveSites, livestreamReachSites } = state.clientConfig.contentReach;
  const reachSites = [...fiveSites, ...livestreamReachSites].map(({ host }) => `https://${host}`);
  play([...PUBLISHED_WEBSITES, ...CONNECTIVITY_SITES.map(({ url }) => url), ...reachSites], answerPage);
  play([TRACE_PAGE_URL], () => ({ status: 200, body: `fl=1\nip=${exitIp()}\n` }));
  play(PLAIN_IP_URLS, () => ({ status: 200, body: `${exitIp()}\n` }));
  play([JSON_IP_URL], () => ({ status: 200, body: { ip: exitIp() } }));
  play(DIRECT_JSON_IP_URLS, () => ({ status: 200, body: state.clientConfig.caller }));
  for (const host of DEVELOPMENT_MANIFEST_HOSTS) hosts.set(host, state.discovery.answerManifest);
  for (const host of DOH_RESOLVER_HOSTS) hosts.set(host, state.discovery.resolve);

  return async (request: ServiceRequest): Promise<Reply | TransportFault> => {
    const host = hosts.get(request.host);
    return host ? host(request) : ((await answerProbe(request.host)) ?? 'dns');
  };
}
