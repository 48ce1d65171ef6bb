/*
 * Checks how faults, ways and request counts behave as the app's own HTTP code sees them. The main
 * suite runs twice, over real sockets and without one, so both transports must agree on each
 * result. The mocked currentWay decides whether the next request goes direct or through a tunnel,
 * and a test may change it between requests. Faults are set on the service, then read or
 * httpRequest is called, and then the service's own lists are compared with what the app saw.
 */
import { playService } from '@/tests/fixtures/played-service';
import { joinLocalService } from '@/tests/fixtures/local-service';
import { httpRequest } from '@/tests/platform/http';
import { currentWay } from '@/tests/platform/simulated-engine';
import { PROBE_SITE_HOSTS } from '@/settings/content-probe';
import { DEVELOPMENT_ORIGINS, DEVELOPMENT_ROUTES } from '@/settings/development';
import { RAW_TRACE_PAGE_URL } from '@/settings/public-ip';
import { sleep } from '@/utils/common/clock';
import type { Fault } from './faults';

// Jest lifts this call above the imports, so the fixtures that load the engine get the mock as
// well.
jest.mock('@/tests/platform/simulated-engine', () => ({ currentWay: jest.fn() }));

const SITE = 'https://www.site.test/';
/**
 * The values wrap after 255, so the last 44 bytes are 0 to 43 again. Every byte value occurs, and
 * a body that passed through text decoding would not compare equal.
 */
const BYTES = Uint8Array.from({ length: 300 }, (_, at) => at);
const TUNNEL = { leg: 'trojan', nodeAddress: '203.0.113.12', carries: true };

const read = (url: string, signal?: AbortSignal) => httpRequest(url, { signal }).then((reply) => reply.text());

/**
 * Has no limit of its own; a condition that never comes true ends with Jest's timeout.
 */
async function until(done: () => boolean): Promise<void> {
  while (!done()) await sleep(5);
}

beforeEach(() => jest.mocked(currentWay).mockReturnValue(null));

// Both rows must yield the same shape: the socket service's requests is also offered as received,
// and the one without a socket gets a close that does nothing.
describe.each([
  ['over sockets', () => joinLocalService().then((service) => ({ ...service, received: service.requests }))],
  ['without a socket', async () => ({ ...playService(), close: (): void => undefined })],
])('%s', (_, start) => {
  let service: Awaited<ReturnType<typeof start>>;
  beforeEach(async () => void (service = await start()));
  afterEach(() => service.close());

  test('bytes come whole, also bit by bit and after a redirect', async () => {
    service.faults.set(SITE, { redirectTo: 'https://cdn.site.test/file?part=1' });
    // The pattern names no query, yet has to match the redirect's target with its ?part=1.
    service.faults.set('https://*.site.test/file', { body: BYTES, flow: { trickleMs: 30 } });
    const reply = await httpRequest(SITE);
    expect([reply.url, reply.header('content-length')]).toEqual(['https://cdn.site.test/file?part=1', '300']);
    expect([...(await reply.bytes())]).toEqual([...BYTES]);
  });

  test.each<[Fault, string]>([
    [{ transport: 'reset' }, 'reset'],
    [{ transport: 'tls' }, 'tls'],
    [{ transport: 'drop' }, 'network'],
    [{ body: 'a page', flow: 'broken' }, 'network'],
    [{ redirectTo: SITE }, 'redirect'],
  ])('%j fails as %s', async (fault, kind) => {
    service.faults.set(SITE, fault);
    await expect(read(SITE)).rejects.toMatchObject({ kind });
    // A connection that the service broke must not count as one that the app gave up.
    expect(service.aborted(SITE)).toEqual([]);
  });

  test.each<Fault>([{ transport: 'stall' }, { flow: 'stalled' }])('%j lasts until the app gives up', async (fault) => {
    service.faults.set('outside', fault);
    const app = new AbortController();
    const stalled = read(RAW_TRACE_PAGE_URL, app.signal);
    // This backend request shares the signal but ends before the abort. The last check expects one
    // aborted request, so a finished one must not be listed although its signal was aborted later.
    await read(`${DEVELOPMENT_ORIGINS[0]}/any`, app.signal);
    // Aborting before the request has arrived could leave nothing for the service to list as
    // aborted.
    await until(() => service.received('outside').length > 0);
    app.abort();
    await expect(stalled).rejects.toMatchObject({ kind: 'aborted' });
    await until(() => service.aborted('outside').length > 0);
    expect(service.aborted('/*')).toHaveLength(1);
  });

  test('the way decides who is seen, which fault strikes, and what can be reached', async () => {
    const traceOver = (way: typeof TUNNEL | null) => {
      jest.mocked(currentWay).mockReturnValue(way);
      return read(RAW_TRACE_PAGE_URL).catch(({ kind }: { kind: string }) => kind);
    };
    service.faults.set('outside', { transport: 'tls', way: { leg: 'hysteria2' } });
    expect(await traceOver(null)).toContain('ip=198.51.100.20');
    service.faults.set('outside', { transport: 'dns', way: 'direct' });
    expect(await traceOver(null)).toBe('dns');
    expect(await traceOver(TUNNEL)).toContain('ip=203.0.113.12');
    // The newer dns fault is bound to the direct way, so the older tls fault for this leg still
    // strikes.
    expect(await traceOver({ ...TUNNEL, leg: 'hysteria2' })).toBe('tls');
    // A tunnel that carries nothing is reset before the faults are asked.
    expect(await traceOver({ ...TUNNEL, carries: false })).toBe('reset');
    expect(await read(`${DEVELOPMENT_ORIGINS[0]}/any`)).toContain('NOT_FOUND');
    // Failed requests count too: two direct and three through a tunnel. The backend request just
    // before is not outside and is left out.
    expect(service.countByWay('outside')).toEqual({ direct: 2, tunnel: 3 });
  });

  test("the backend, too, sees the node's address only through a tunnel that carries", async () => {
    const seenOver = async (way: typeof TUNNEL | null) => {
      jest.mocked(currentWay).mockReturnValue(way);
      return read(`${DEVELOPMENT_ORIGINS[0]}${DEVELOPMENT_ROUTES.k}`);
    };
    expect(await seenOver(null)).toContain('198.51.100.20');
    expect(await seenOver(TUNNEL)).toContain('203.0.113.12');
    expect(await seenOver({ ...TUNNEL, carries: false })).toContain('198.51.100.20');
  });

  test('a look at a site past the tunnel is told from the checks before a connect', async () => {
    const { codeHost, search } = PROBE_SITE_HOSTS;
    // Both sites are read directly, but only the code host counts as a content probe, which leaves
    // one direct and one tunnelled request.
    for (const { host } of [codeHost, search]) await read(`https://${host}/`);
    jest.mocked(currentWay).mockReturnValue(TUNNEL);
    await read(`https://${codeHost.host}/`);
    expect(service.countByWay('content probes')).toEqual({ direct: 1, tunnel: 1 });
  });
});

test('a delay passes on the clock of the test', async () => {
  // Comes before the service is made, so that a timer function taken at its creation is already
  // the fake one.
  jest.useFakeTimers();
  playService().faults.set('outside', { delayMs: 60_000 });
  const heard = jest.fn();
  void read(RAW_TRACE_PAGE_URL).then(heard);
  await jest.advanceTimersByTimeAsync(59_999);
  expect(heard).not.toHaveBeenCalled();
  await jest.advanceTimersByTimeAsync(1);
  expect(heard).toHaveBeenCalled();
  jest.useRealTimers();
});
