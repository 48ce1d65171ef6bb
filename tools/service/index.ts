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
 *   service.faults.set(TICKET_ROUTE, { refuse: 'CONCURRENT_CONNECTION_LIMIT', times: 1 });
 *   service.faults.set('/api/v1/member/*', { status: 503, body: 'down' });
 *   service.faults.set(NODES_ROUTE, { delayMs: 500 });   // late, but right
 *   service.faults.set('POST /api/v1/payment-orders', { after: true, status: 503 });   // done, but denied
 *   service.faults.set('https://api-1.veltrane.test', { transport: 'refused' });   // a dead origin
 *   service.faults.set('https://*.googlevideo.com', { transport: 'reset', way: 'direct' });   // a filter
 *   service.faults.set('outside', { flow: 'stalled' });    // the bodies of all but backend and nodes
 *   service.hosts.resolvers.forge('www.google.com', ['31.13.1.1']);
 *   service.state.devices.expireAccessTokens();            // the next call must renew its token
 *   service.state.devices.revokeSignedIn('member');        // the next call finds its device removed
 *   service.passTime(11 * 60_000);                         // codes, tokens and tickets grow old
 *
 * A request tells whether it comes through the simulated engine's tunnel. Through one that carries
 * nothing, only the backend and the nodes answer. The hosts outside are played in groups: ./hosts.
 *
 * Reading it. `service.requests('POST /api/v1/auth/refresh')` lists what came in, and
 * `service.aborted(…)` what the app gave up. `service.countByWay('content probes')` tells how many
 * requests of that kind came through a tunnel, and how many past one. `service.state`
 * has one object an area, which tests may read and change: `mailbox.codeFor(email)`,
 * `reports.logReports`, `reports.connectivityEvents`, `tickets.config`, `tickets.connections()`,
 * `nodes.list`, `memberships.of(accounts.named('member'))`, `shop.pay(orderId)`,
 * `clientConfig.release`, `discovery.record` (the signed record: its sequence, its key, a changed
 * byte), `published.payload` (the origins and sites that all mirrors name).
 *
 * Brands without member sign-in have accounts, nodes and routes of their own: ./plain.
 *
 * A member may redeem FREE1G and FREE5GB; SPRING2025 has expired.
 */
import { playedPath } from './exchange';
import { createInternet } from './internet';
import { listen } from './server';

export { SEEDED_MEMBER } from './backend';

interface ServiceOptions {
  /** 0 takes any free port. */
  port?: number;
  log?: (line: string) => void;
}

export async function startService({ port = 0, log = () => undefined }: ServiceOptions = {}) {
  let clockShift = 0;
  const { answer, ...internet } = createInternet({ now: () => Date.now() + clockShift, setTimer: setTimeout, log });
  const server = await listen(port, answer);

  return {
    ...server,
    ...internet,
    /** Moves the service's clock forward: codes, tokens and tickets grow old. */
    passTime: (ms: number) => void (clockShift += ms),
    /** Where this service plays an address of the outside world. */
    url: (address: string) => server.origin + playedPath(address),
  };
}

export type LocalService = Awaited<ReturnType<typeof startService>>;
