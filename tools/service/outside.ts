import { DEVELOPMENT_MANIFEST_HOSTS, DEVELOPMENT_ORIGINS } from '@/settings/development';
import type { createBackend } from './backend';
import type { Reply, ServiceRequest } from './exchange';
import type { TransportFault } from './faults';
import { answerProbe } from './nodes';

type Host = (request: ServiceRequest) => Promise<Reply> | Reply;

const hostOf = (address: string) => new URL(address).hostname;

/** Plays the whole internet as far as the app knows it. Any other host does not resolve. */
export function createOutside({ answer, state }: ReturnType<typeof createBackend>) {
  const hosts = new Map<string, Host>([
    ...DEVELOPMENT_ORIGINS.map((origin) => [hostOf(origin), answer] as const),
    ...DEVELOPMENT_MANIFEST_HOSTS.map((host) => [host, state.discovery.answerManifest] as const),
  ]);

  return async (request: ServiceRequest): Promise<Reply | TransportFault> => {
    const host = hosts.get(request.host);
    return host ? host(request) : ((await answerProbe(request.host)) ?? 'dns');
  };
}
