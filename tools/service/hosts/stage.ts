import { readAddress } from '../addresses';
import type { ServiceState } from '../backend';
import type { Reply, ServiceRequest, TransportFault } from '../exchange';

type Played = Reply | TransportFault | null;

/** Null leaves the request to whoever else plays its address. */
export type Host = (request: ServiceRequest) => Played | Promise<Played>;

/** Where the groups of hosts say what they play. */
export function createStage(state: ServiceState) {
  const parts: (ReturnType<typeof readAddress> & { host: Host })[] = [];
  const isPlayed = (name: string) => parts.some((part) => part.meansHost(name));

  return {
    state,
    isPlayed,

    /** Plays whole hosts or single paths. Groups share hosts: a path goes before a whole host, else the later one. */
    play(addresses: string | readonly string[], host: Host): void {
      for (const address of [addresses].flat()) parts.unshift({ ...readAddress(address), host });
      parts.sort((one, other) => Number(other.hasPath) - Number(one.hasPath));
    },

    /** Null for a host that nobody plays. */
    async answer(request: ServiceRequest): Promise<Played> {
      for (const part of parts) {
        const reply = part.means(request) ? await part.host(request) : null;
        if (reply) return reply;
      }
      return isPlayed(request.host) ? { status: 404, body: 'Not Found' } : null;
    },
  };
}

export type Stage = Omit<ReturnType<typeof createStage>, 'answer'>;
