/**
 * The local service plays the backend, and every other host that the app knows, on the
 * loopback address. `npm start` runs one; a test starts its own, and as many as it likes.
 *
 *   const service = await startService();                  // any free port
 *   await service.close();                                 // at the end of the test
 *
 * Reaching it. Under jest: `setHttpFetch(fetchFrom(service))` (./client) sends every request
 * of the app's code to it. In a browser test: set `globalThis.veltraneServiceOrigin` to
 * `service.origin` before the page loads. By hand: `service.url('https://some.host/path')`.
 *
 * Faults strike by route or host, the newest first, until `times` is used up or they are cleared:
 *
 *   service.faults.set('POST /api/connection/ticket', { refuse: 'CONCURRENT_CONNECTION_LIMIT', times: 1 });
 *   service.faults.set('/api/v1/member/*', { status: 503, body: 'down' });
 *   service.faults.set('GET /api/v1/member/nodes', { delayMs: 500 });   // late, but right
 *   service.faults.set('https://api-1.veltrane.test', { transport: 'refused' });   // a dead origin
 *   service.state.devices.expireAccessTokens();            // the next call must renew its token
 *   service.state.devices.revokeSignedIn('member');        // the next call finds its device removed
 *   service.passTime(11 * 60_000);                         // codes, tokens and tickets grow old
 *
 * Reading it. `service.requests('POST /api/v1/auth/refresh')` lists what came in; `service.state`
 * has one object an area, which tests may read and change: `mailbox.codeFor(email)`,
 * `reports.logReports`, `reports.connectivityEvents`, `tickets.config`, `tickets.connections()`,
 * `nodes.list`, `memberships.of(accounts.named('member'))`, `store.pay(orderId)`,
 * `clientConfig.release`, `discovery.record` (the signed record: its sequence, its key, a changed
 * byte), `published.payload` (the origins and sites that all mirrors name).
 *
 * A member may redeem FREE5GB; SPRING2025 has expired.
 */
import { createBackend } from './backend';
import { playedPath, type ServiceRequest } from './exchange';
import { createFaults, isMeant } from './faults';
import { createOutside } from './outside';
import { listen } from './server';
import type { World } from './world';

export { SEEDED_MEMBER } from './backend';

const REQUESTS_KEPT = 1000;

export interface ServiceOptions {
  /** 0 takes any free port. */
  port?: number;
  log?: (line: string) => void;
}

export async function startService({ port = 0, log = () => undefined }: ServiceOptions = {}) {
  let clockShift = 0;
  const world: World = { now: () => Date.now() + clockShift, log };
  const backend = createBackend(world);
  const outside = createOutside(backend);
  const faults = createFaults();
  const requests: ServiceRequest[] = [];

  const server = await listen(port, async (request) => {
    requests.push(request);
    if (requests.length > REQUESTS_KEPT) requests.shift();
    return (await faults.strike(request)) ?? outside(request);
  });

  return {
    ...server,
    faults,
    state: backend.state,
    /** The requests that came in, oldest first, by "POST /path", "/path" or "https://host". */
    requests: (where: string) => requests.filter((request) => isMeant(where, request)),
    /** Moves the service's clock forward: codes, tokens and tickets grow old. */
    passTime: (ms: number) => void (clockShift += ms),
    /** Where this service plays an address of the outside world. */
    url: (address: string) => server.origin + playedPath(address),
  };
}

export type LocalService = Awaited<ReturnType<typeof startService>>;
