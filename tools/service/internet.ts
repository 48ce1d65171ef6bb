import { readAddress } from './addresses';
import { createBackend } from './backend';
import type { Answer, ServiceRequest } from './exchange';
import { createFaults } from './faults';
import { isContentProbed } from './hosts/probed';
import { createOutside } from './outside';
import type { World } from './world';

const REQUESTS_KEPT = 1000;

/** All that lies behind the app's transport, with or without a socket between them. */
export function createInternet(world: World) {
  const backend = createBackend(world);
  const outside = createOutside(backend);
  const isOutside = ({ host }: ServiceRequest) => !outside.isOwn(host);
  const groups: Partial<Record<string, (request: ServiceRequest) => boolean>> = {
    outside: isOutside,
    'content probes': ({ host }) => isContentProbed(host),
  };
  const meantBy = (where: string) => groups[where] ?? readAddress(where).means;
  const faults = createFaults(world, meantBy);
  const received: ServiceRequest[] = [];
  /** All that ever came in, by address, each with one of its requests. */
  const counts = new Map<string, { request: ServiceRequest; direct: number; tunnel: number }>();

  function count(request: ServiceRequest): void {
    const { method, host, port, path, way } = request;
    const address = `${method} ${host}:${port}${path}`;
    const counted = counts.get(address) ?? { request, direct: 0, tunnel: 0 };
    counted[way ? 'tunnel' : 'direct'] += 1;
    counts.set(address, counted);
  }

  const answer: Answer = async (request) => {
    count(request);
    received.push(request);
    if (received.length > REQUESTS_KEPT) received.shift();
    // A dead tunnel takes a connection on the phone's side and then has nowhere to lead it.
    if (request.way?.carries === false && isOutside(request)) return 'reset';
    return faults.strike(request, outside.answer);
  };

  /** The last requests, oldest first, by "POST /path", "/path", "https://host", "outside" or "content probes". */
  const requests = (where: string) => received.filter(meantBy(where));

  return {
    answer,
    faults,
    state: backend.state,
    hosts: outside.hosts,
    requests,
    /** How many requests came in each way since the start. */
    countByWay(where: string) {
      const meant = [...counts.values()].filter(({ request }) => meantBy(where)(request));
      const sum = (way: 'direct' | 'tunnel') => meant.reduce((total, one) => total + one[way], 0);
      return { direct: sum('direct'), tunnel: sum('tunnel') };
    },
    /** Those that the app gave up before their reply had ended. */
    aborted: (where: string) => requests(where).filter(({ signal }) => signal.aborted),
  };
}
