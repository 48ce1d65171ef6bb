import { readAddress } from './addresses';
import { createBackend } from './backend';
import type { Answer, ServiceRequest } from './exchange';
import { createFaults } from './faults';
import { createOutside } from './outside';
import type { World } from './world';

const REQUESTS_KEPT = 1000;

/** All that lies behind the app's transport, with or without a socket between them. */
export function createInternet(world: World) {
  const backend = createBackend(world);
  const outside = createOutside(backend);
  const isOutside = ({ host }: ServiceRequest) => !outside.isOwn(host);
  const meantBy = (where: string) => (where === 'outside' ? isOutside : readAddress(where).means);
  const faults = createFaults(world, meantBy);
  const received: ServiceRequest[] = [];

  const answer: Answer = async (request) => {
    received.push(request);
    if (received.length > REQUESTS_KEPT) received.shift();
    // A dead tunnel takes a connection on the phone's side and then has nowhere to lead it.
    if (request.way?.carries === false && isOutside(request)) return 'reset';
    return faults.strike(request, outside.answer);
  };

  /** The requests that came in, oldest first, by "POST /path", "/path", "https://host" or "outside". */
  const requests = (where: string) => received.filter(meantBy(where));

  return {
    answer,
    faults,
    state: backend.state,
    hosts: outside.hosts,
    requests,
    /** Those that the app gave up before their reply had ended. */
    aborted: (where: string) => requests(where).filter(({ signal }) => signal.aborted),
  };
}
