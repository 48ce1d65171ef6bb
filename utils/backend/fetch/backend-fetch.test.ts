import { serveHosts, type HostScript, type SeenRequest } from '@/tests/fixtures/hosts';
import { native } from '@/tests/platform/native-modules';
import { getConnectReachabilitySnapshot } from '@/utils/backend/connect-reachability';
import { mulberry32 } from '@/utils/common/seeded-random';
import { fireMarker } from '@/utils/fire-marker';
import { BackendRouter } from './backend-router';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));

const PORTAL: HostScript = { body: '<html>' };
const REFUSED: HostScript = { fails: 'Connection refused' };
const HANGING: HostScript = { delayMs: 60_000 };
const STALLED: HostScript = { bodyDelayMs: 60_000 };
const BROKEN: HostScript = { bodyFails: 'Connection reset' };
const page = (status: number): HostScript => ({ status, body: '<html>', headers: { 'content-type': 'text/html' } });

let router: BackendRouter;
const rc = { u: 'https://a', f: ['https://b'], r: { u: '/version' } };

beforeEach(() => {
  jest.useFakeTimers();
  jest.mocked(fireMarker).mockClear();
  native.box = { rc };
  router = new BackendRouter();
});

const bodyOf = async (request: ReturnType<BackendRouter['fetch']>) => {
  const reply = await request;
  return [reply.status, await reply.text()];
};
const outcomes = () => {
  const { backendFetchHostOutcomes, backendFetchAllExhausted } = getConnectReachabilitySnapshot();
  return [backendFetchAllExhausted, ...backendFetchHostOutcomes.map((entry) => `${entry.host_idx} ${entry.outcome}`)];
};
const markers = (event: string) =>
  jest.mocked(fireMarker).mock.calls.flatMap(([, fields]) => (fields?.['event'] === event ? [fields] : []));
const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);
const posts = (seen: SeenRequest[]) => seen.filter(({ init }) => init.method === 'POST').map(({ host }) => host);

/** Settles a request that needs time, without an unhandled rejection meanwhile. */
async function after<T>(ms: number, request: Promise<T>): Promise<T> {
  request.catch(() => undefined);
  await pass(ms);
  return request;
}

describe('over the built-in origins', () => {
  it.each([
    ['is down', { status: 503 }],
    ['is behind the login page of a stranger', { status: 401, body: '<html>', bodyDelayMs: 5_000 }],
  ])('lets the next origin answer a GET at once when the first %s', async (_, a) => {
    const seen = serveHosts({ a, b: { body: 'b' } });
    const reply = await router.fetch('list');
    // First, as a stranger's body is long in coming.
    expect(reply.status).toBe(200);
    expect(await reply.text()).toBe('b');
    expect(seen.map(({ host, path }) => host + path)).toEqual(['a/list', 'b/list']);
    expect(outcomes()).toEqual([false, '0 ok', '1 ok']);
  });

  it('ends the slower origin but not the body of the winner', async () => {
    const seen = serveHosts({ a: { delayMs: 3_000 }, b: { body: 'b', bodyDelayMs: 2_000 } });
    const reading = bodyOf(router.fetch('/list'));
    await pass(300);
    expect(seen.map(({ isOpen }) => isOpen)).toEqual([false, true]);
    expect(await after(5_000, reading)).toEqual([200, 'b']);
    expect(seen).toHaveLength(2);
  });

  it('lets large bodies of two origins come side by side', async () => {
    serveHosts({ a: { bodyDelayMs: 5_000 }, b: { bodyDelayMs: 5_000 } });
    expect((await after(5_000, router.fetch('/list'))).status).toBe(200);
  });

  it('reads from the one that lives, however the others behave', async () => {
    const bad = [HANGING, REFUSED, { fails: 'Connection reset', delayMs: 700 }, STALLED, { ...BROKEN, bodyDelayMs: 700 }];
    bad.push(...[200, 401, 403, 503].map(page), { ...page(401), bodyDelayMs: 60_000 });
    native.box = { rc: { ...rc, f: ['https://b', 'https://c'] } };
    for (let seed = 1; seed <= 300; seed += 1) {
      const random = mulberry32(seed);
      const draw = () => bad[Math.floor(random() * bad.length)] ?? {};
      const hosts: Record<string, HostScript> = { a: draw(), b: draw(), c: draw() };
      hosts['abc'.charAt(random() * 3)] = { body: 'alive', delayMs: random() * 1_000, bodyDelayMs: random() * 2_000 };
      const open = () => seen.flatMap(({ isOpen, host }) => (isOpen ? [host] : []));
      const seen = serveHosts(hosts);
      router = new BackendRouter();
      let answer: unknown = null;
      void bodyOf(router.fetch('/list')).then((found) => (answer = found));
      for (let waited = 0; !answer && waited < 12_000; waited += 50) {
        await pass(50);
        expect([seed, open()]).toEqual([seed, [...new Set(open())]]);
      }
      expect([seed, answer, open()]).toEqual([seed, [200, 'alive'], []]);
    }
  });

  it('waits for no body after a raced POST, which would arrive again elsewhere', async () => {
    const seen = serveHosts({ a: STALLED, b: {} });
    expect((await router.fetch('/report', { method: 'POST', raceHosts: true })).status).toBe(200);
    await pass(12_000);
    expect(posts(seen)).toEqual(['a']);
  });

  it.each([404, 401])('hands on the first refusal (%i) with its body when no origin does better', async (status) => {
    serveHosts({ a: { status, body: 'not here' }, b: { delayMs: 12_500 } });
    expect(await after(13_000, bodyOf(router.fetch('/list')))).toEqual([status, 'not here']);
    expect(outcomes()[0]).toBe(false);
  });

  it('sends a POST to the next origin only when there was no answer', async () => {
    const seen = serveHosts({ a: { status: 503 }, b: {} });
    expect((await router.fetch('/order', { method: 'POST' })).status).toBe(503);
    expect(seen).toHaveLength(1);
    native.box = { rc: { ...rc, u: 'https://gone' } };
    expect((await router.fetch('/order', { method: 'POST' })).status).toBe(200);
    expect(outcomes()).toEqual([false, '0 dns_fail', '1 ok']);
  });

  it('fails with the last error when nothing answers and there is no dynamic origin', async () => {
    serveHosts({ a: REFUSED, b: { delayMs: 60_000 } });
    const exhausted = jest.fn(() => Promise.reject(new Error('handler')));
    router.inputs.exhaustedHandler = exhausted;
    await expect(after(12_000, router.fetch('/order', { method: 'POST' }))).rejects.toMatchObject({ kind: 'timeout' });
    expect(outcomes()).toEqual([true, '0 refused', '1 timeout']);
    expect(exhausted).toHaveBeenCalledTimes(1);
    expect(markers('selected')).toMatchObject([{ poolEmpty: true, host: null, builtinFail: ['refused', 'timeout'] }]);
  });

  it('never asks an empty base origin, which would be the server of a browser page', async () => {
    native.box = { rc: { ...rc, u: '' } };
    const seen = serveHosts({ b: {} });
    expect((await router.fetch(router.url('/list'))).status).toBe(200);
    expect(seen.map(({ host }) => host)).toEqual(['b']);
  });

  it.each([
    ['uat', { 'X-Brand': 'veltrane', 'x-app-env': 'uat', 'x-app-version': '1.0.0', 'x-platform': 'other' }],
    ['prod', { 'X-Brand': 'veltrane', 'x-app-version': '1.0.0', 'x-platform': 'other' }],
  ])('says who is asking, in the environment %s', async (e, headers) => {
    native.box = { rc: { ...rc, e } };
    const seen = serveHosts({ a: {} });
    await router.fetch('/list', { headers: { 'x-platform': 'other' } });
    expect(seen[0]?.init.headers).toEqual(headers);
  });

  it('gives up on a body that stalls', async () => {
    serveHosts({ a: STALLED });
    const reply = await router.fetch('/order', { method: 'POST', timeoutMs: 4_000 });
    await expect(after(4_000, reply.text())).rejects.toMatchObject({ kind: 'timeout' });
  });

  it('stops everywhere when the caller does', async () => {
    const seen = serveHosts({ a: { delayMs: 5_000 }, b: { delayMs: 5_000 } });
    const caller = new AbortController();
    const request = router.fetch('/list', { signal: caller.signal });
    caller.abort();
    await expect(request).rejects.toMatchObject({ kind: 'aborted' });
    await pass(1_000);
    expect(seen).toHaveLength(1);
    expect(markers('selected')).toEqual([]);
  });
});

describe('a request that is sent once', () => {
  const send = () => router.fetch('/login', { method: 'POST', sendOnce: true });

  it.each([
    ['is refused', REFUSED, ['a', 'b', 'b']],
    ['is not resolved', { fails: 'Unable to resolve host' }, ['a', 'b', 'b']],
    ['is answered badly', { status: 503 }, ['a', 'a']],
  ])('goes on only when nothing was sent, and stays where it got through: it %s', async (_, a, hosts) => {
    const seen = serveHosts({ a, b: {} });
    await send();
    await send();
    expect(posts(seen)).toEqual(hosts);
    expect(markers('selected')).toEqual([]);
  });

  it.each([
    ['timeout', HANGING],
    ['reset', { fails: 'Connection reset' }],
    ['tls', { fails: 'SSLException: Read error' }],
    ['network', { fails: 'unexpected end of stream' }],
  ])('is lost to a failure of the kind "%s", after which the next one begins elsewhere', async (kind, a) => {
    const seen = serveHosts({ a, b: {} });
    await expect(after(12_000, send())).rejects.toMatchObject({ kind });
    expect(markers('selected')).toMatchObject([{ trigger: 'builtin_failed' }]);
    expect((await send()).status).toBe(200);
    expect(posts(seen)).toEqual(['a', 'b']);
  });

  it('waits for a race that is about to find the living origin, but not for long', async () => {
    const hosts = { a: HANGING, b: { delayMs: 2_000 } };
    const seen = serveHosts(hosts);
    void router.fetch('/version');
    expect((await after(4_250, send())).status).toBe(200);
    expect(posts(seen)).toEqual(['b']);

    router = new BackendRouter();
    hosts.b = { delayMs: 9_000 };
    void router.fetch('/version');
    send().catch(() => undefined);
    await pass(3_000);
    expect(posts(seen)).toEqual(['b', 'a']);
  });

  it('keeps away from an origin that only refuses requests, or answers only through the tunnel', async () => {
    const hosts: Record<string, HostScript> = { a: { status: 403 }, b: {} };
    const seen = serveHosts(hosts);
    router.setTunnelUp(false);
    await router.fetch('/version');
    await router.fetch('/version', { raceHosts: false });
    hosts['a'] = {};
    router.setTunnelUp(true);
    await router.fetch('/version');
    hosts['a'] = HANGING;
    // The notice of a disconnect leaves before the routing hears of it.
    await after(0, send());
    router.setTunnelUp(false);
    await after(0, send());
    expect(posts(seen)).toEqual(['b', 'b']);
  });

  it('goes to the built-in origin that won when the tunnel closed', async () => {
    const hosts: Record<string, HostScript> = { a: {}, b: { delayMs: 100 }, c: {} };
    const seen = serveHosts(hosts);
    router.inputs.dynamicOrigins = ['https://c'];
    router.setTunnelUp(true);
    await router.fetch('/version');
    hosts['a'] = HANGING;
    router.setTunnelUp(false);
    await after(200, send());
    expect(posts(seen)).toEqual(['b']);
  });
});

describe('one bad origin beside a good one', () => {
  const hosts: Record<string, HostScript> = {};
  const send = (options = {}) => router.fetch('/login', { method: 'POST', sendOnce: true, ...options });
  let seen: SeenRequest[];

  beforeEach(async () => {
    Object.assign(hosts, { a: {}, b: {}, c: REFUSED });
    seen = serveHosts(hosts);
    await router.fetch('/version');
  });

  it.each([
    ['stalls its bodies', STALLED],
    ['answers with a 401 page', page(401)],
    ['answers with a 403 page', page(403)],
    ['answers with a 404 page', page(404)],
    ['answers with a 503 page', page(503)],
    ['answers with a 200 page', page(200)],
  ])('costs one request at most, and no read, when it %s', async (_, bad) => {
    hosts['a'] = bad;
    await after(13_000, bodyOf(send()).catch(() => null));
    expect(await after(0, bodyOf(send()))).toEqual([200, expect.stringContaining('"b"')]);
    expect(await after(3_100, bodyOf(router.fetch('/list')))).toEqual([200, expect.stringContaining('"b"')]);
  });

  const OWN: HostScript = { status: 401, body: { code: 401, msg: '' } };
  const token = { headers: { Authorization: 'Bearer 1' } };
  it.each([
    ['is asked about elsewhere', page(401), {}, {}, 200, ['a', 'b']],
    ['holds when all say so', page(401), page(401), {}, 401, ['a', 'b']],
    ["holds in the service's own words", OWN, {}, {}, 401, ['a']],
    ['holds when it may be the service that has said it', { ...page(401), ...BROKEN }, {}, {}, 401, ['a']],
    ['holds for a token, which is renewed then', page(401), {}, token, 401, ['a']],
    ['is none while another origin could not be asked', page(401), REFUSED, {}, 'refused', ['a', 'b']],
    ['is none either when that comes first', REFUSED, page(401), {}, 'refused', ['a', 'b']],
  ])('a 401 to a sign-in %s', async (_, a, b, options, end, asked) => {
    Object.assign(hosts, { a, b });
    expect(await send(options).then(({ status }) => status, ({ kind }) => kind)).toBe(end);
    expect(posts(seen)).toEqual(asked);
  });

  it.each([true, false])('hands on the status of an order whose body breaks off, and sends it nowhere else (%s)', async (sendOnce) => {
    hosts['a'] = { ...BROKEN, status: 201 };
    const reply = await send({ sendOnce });
    expect(reply.status).toBe(201);
    await expect(reply.text()).rejects.toMatchObject({ kind: 'reset' });
    hosts['a'] = {};
    await send({ sendOnce });
    expect(posts(seen)).toEqual(['a', 'b']);
  });

  it('begins an ordinary POST where the last answer came from', async () => {
    hosts['a'] = REFUSED;
    await send();
    await send({ sendOnce: false });
    expect([posts(seen), outcomes()]).toEqual([['a', 'b', 'b'], [false, '1 ok']]);
    Object.assign(hosts, { a: { status: 400 }, b: HANGING });
    await after(12_000, send({ sendOnce: false }));
    await send({ sendOnce: false });
    expect(posts(seen).slice(3)).toEqual(['b', 'a', 'a']);
  });

  it.each([
    ['has one broken route', () => bodyOf(send())],
    ['is left by its caller', async () => {
      const caller = new AbortController();
      hosts['a'] = STALLED;
      const reply = await send({ signal: caller.signal });
      caller.abort();
      await reply.text().catch(() => null);
    }],
  ])('keeps its place when it %s, as the next one may be blocked', async (_, meet) => {
    Object.assign(hosts, { a: page(404), b: HANGING });
    await meet();
    hosts['a'] = {};
    expect((await after(3_000, send())).status).toBe(200);
    expect(posts(seen)).toEqual(['a', 'a']);
  });

  it.each([
    ['comes', HANGING, { bodyDelayMs: 11_000 }],
    ['is late, once its own has broken off', BROKEN, { delayMs: 11_000 }],
  ])('is not asked to sign in while a large body from the other one %s', async (_, a, b) => {
    if (a === HANGING) router = new BackendRouter();
    Object.assign(hosts, { a, b });
    void router.fetch('/list');
    await pass(1_000);
    hosts['b'] = {};
    expect((await after(3_000, send())).status).toBe(200);
    expect(posts(seen)).toEqual(['b']);
  });

  it.each([
    ['has lost a request', HANGING],
    ['could not be reached', REFUSED],
  ])('is not tried first again for its mere headers after it %s', async (_, a) => {
    hosts['a'] = a;
    await after(12_000, send().catch(() => null));
    Object.assign(hosts, { a: STALLED, b: { delayMs: 500 } });
    void router.fetch('/list');
    void router.fetch('/report', { method: 'POST', raceHosts: true });
    await pass(100);
    await after(1_000, send({ sendOnce: false }));
    expect(posts(seen).at(-1)).toBe('b');
  });

  it('keeps its place when a long list takes too long on a slow line, as the next one may be blocked', async () => {
    Object.assign(hosts, { a: STALLED, b: { fails: 'Connection reset' } });
    const list = router.fetch('/list');
    hosts['a'] = {};
    await expect(after(12_000, list)).rejects.toMatchObject({ kind: 'timeout' });
    expect((await send()).status).toBe(200);
  });

  it('is the first guess again when the tunnel closes, though another one has answered there', async () => {
    router.setTunnelUp(false);
    router.setTunnelUp(true);
    hosts['a'] = REFUSED;
    await send();
    Object.assign(hosts, { a: {}, b: HANGING });
    router.setTunnelUp(false);
    expect((await after(3_000, send())).status).toBe(200);
  });

  it('is not left for a request that went down with the tunnel', async () => {
    router.setTunnelUp(true);
    hosts['a'] = REFUSED;
    await send();
    router.setTunnelUp(false);
    await send();
    router.setTunnelUp(true);
    hosts['b'] = { fails: 'Connection reset', delayMs: 100 };
    const cut = send();
    router.setTunnelUp(false);
    await expect(after(100, cut)).rejects.toMatchObject({ kind: 'reset' });
    Object.assign(hosts, { a: HANGING, b: {} });
    expect((await after(3_000, send())).status).toBe(200);
  });
});

describe('the search after a bad answer', () => {
  const hosts: Record<string, HostScript> = {};
  const send = () => router.fetch('/login', { method: 'POST', sendOnce: true });

  beforeEach(() => {
    Object.assign(hosts, { a: page(503), b: page(503), c: {} });
    router.setDynamicOrigins(['https://c']);
  });

  it.each([
    ['a read', () => router.fetch('/list')],
    ['a sign-in', send],
    ['an order', () => router.fetch('/order', { method: 'POST' })],
  ])('finds a published origin after %s when all built-in ones are a stranger’s', async (_, ask) => {
    Object.assign(hosts, { a: {}, c: { delayMs: 50 } });
    serveHosts(hosts);
    await bodyOf(router.fetch('/version'));
    hosts['a'] = page(503);
    expect(await bodyOf(ask())).toEqual([503, expect.anything()]);
    expect((await after(100, send())).status).toBe(200);
    expect(markers('selected')).toMatchObject([{ trigger: 'builtin_doubted', host: 'c' }]);
  });

  it.each([
    [page(503), 'c'],
    [{ status: 403 }, 'builtin'],
  ])('goes on with the first published origins that come to a new phone, unless the service has answered (%j)', async (a, route) => {
    serveHosts({ b: {} });
    await router.fetch('/version');
    serveHosts(hosts);
    router.setDynamicOrigins([]);
    await router.fetch('/version');
    await pass(100);
    hosts['a'] = a;
    await bodyOf(router.fetch('/version'));
    router.setDynamicOrigins(['https://c']);
    await pass(100);
    expect(router.preferred.status().current).toBe(route);
  });

  it.each([
    ['none', []],
    ['others', ['https://d']],
  ])('goes on with the published origins that come while it runs, in place of %s', async (_, before) => {
    Object.assign(hosts, { b: { ...page(503), delayMs: 500 }, d: { delayMs: 700 } });
    serveHosts(hosts);
    router.setDynamicOrigins(before);
    await bodyOf(router.fetch('/order', { method: 'POST' }));
    const signIn = send();
    router.setDynamicOrigins(['https://c']);
    expect((await after(1_000, signIn)).status).toBe(200);
  });

  it('makes good for an earlier one when it finds a built-in origin', async () => {
    serveHosts(hosts);
    router.setDynamicOrigins([]);
    await router.fetch('/version');
    await pass(1_800_000);
    hosts['b'] = {};
    await router.fetch('/order', { method: 'POST' });
    await pass(100);
    router.setDynamicOrigins(['https://c']);
    await pass(100);
    expect(router.preferred.status().current).toBe('builtin');
  });

  it('leaves a slow line with its built-in origins when the body of a read has run out of time', async () => {
    Object.assign(hosts, { a: { bodyDelayMs: 2_000 }, b: { bodyDelayMs: 2_000 } });
    serveHosts(hosts);
    await expect(after(5_000, router.fetch('/version', { timeoutMs: 1_500 }))).rejects.toMatchObject({ kind: 'timeout' });
    await pass(5_000);
    expect(markers('selected')).toMatchObject([{ trigger: 'builtin_doubted', host: 'builtin' }]);
  });

  it.each([
    ['a service that is down', page(503), 2],
    ['a service that has too much to do', page(429), 2],
    ['a stranger or a firewall', page(403), 30],
    ['a filter that breaks bodies off', BROKEN, 30],
  ])('spares %s: an hour of its bad answers brings few searches', async (_, bad, searches) => {
    Object.assign(hosts, { a: bad, b: bad, c: bad });
    const seen = serveHosts(hosts);
    for (let passed = 0; passed < 3_600_000; passed += 30_000) {
      await router.fetch('/order', { method: 'POST' });
      await pass(30_000);
    }
    expect([markers('selected').length, seen.length]).toEqual([searches, 120 + 3 * searches]);
  });

  describe('beside a ticket that reaches no built-in origin', () => {
    const order = () => bodyOf(router.fetch('/order', { method: 'POST' }));
    const ticket = () => router.fetch('/ticket', { method: 'POST', sendOnce: true });
    const block = () => Object.assign(hosts, { a: REFUSED, b: REFUSED, c: {} });

    it('gives way to the search that the ticket needs', async () => {
      Object.assign(hosts, { b: HANGING, c: REFUSED });
      serveHosts(hosts);
      await order();
      block();
      expect((await after(3_000, ticket())).status).toBe(200);
    });

    it('does not count for that one when it has found nothing', async () => {
      serveHosts(hosts);
      hosts['a'] = { ...REFUSED, delayMs: 1_000 };
      const sending = ticket();
      Object.assign(hosts, { a: page(503), c: REFUSED });
      await order();
      await pass(100);
      block();
      expect((await after(1_000, sending)).status).toBe(200);
    });

    it('does not begin while that one runs', async () => {
      serveHosts(hosts);
      block();
      hosts['c'] = { delayMs: 500 };
      const sending = ticket();
      await pass(100);
      hosts['a'] = page(503);
      await order();
      expect((await after(1_000, sending)).status).toBe(200);
    });

    it('does not begin when a published origin has helped already', async () => {
      Object.assign(hosts, { a: { ...BROKEN, bodyDelayMs: 1_000 } });
      serveHosts(hosts);
      await router.fetch('/order', { method: 'POST' });
      block();
      expect((await ticket()).status).toBe(200);
      await pass(1_000);
      expect(markers('selected')).toHaveLength(1);
    });
  });

  it('gives slow built-in origins time, and does not trust the one whose body broke off', async () => {
    Object.assign(hosts, { a: BROKEN, b: {} });
    const seen = serveHosts(hosts);
    const order = router.fetch('/order', { method: 'POST' });
    Object.assign(hosts, { a: { delayMs: 2_700 }, b: { delayMs: 2_750 } });
    await after(2_900, order);
    router.setDynamicOrigins(['https://c', 'https://d']);
    expect(markers('selected')).toMatchObject([{ host: 'builtin' }]);
    await after(3_000, send());
    expect(posts(seen)).toEqual(['a', 'b']);
  });
});

describe('what a connect has to read first', () => {
  const read = () => router.fetch('/ticket-config', { sendOnce: true, memberTicketRetry: true });

  it('is asked of all built-in origins, without a tunnel', async () => {
    const hosts: Record<string, HostScript> = { a: { delayMs: 60_000 }, b: {} };
    const seen = serveHosts(hosts);
    expect((await after(300, read())).status).toBe(200);
    // What an expired token or a member without a plan is told is the same everywhere.
    for (const status of [403, 401]) {
      hosts['b'] = { status, body: { code: status, msg: '' } };
      expect((await after(300, read())).status).toBe(status);
    }
    // Whatever was read, a renewal follows. It may be sent only once, and nobody else has told where.
    router = new BackendRouter();
    expect((await after(300, router.fetch('/list'))).status).toBe(401);
    expect((await after(300, router.fetch('/renew', { method: 'POST', sendOnce: true }))).status).toBe(401);
    expect(seen.at(-1)).toMatchObject({ host: 'b', path: '/renew' });
    router.inputs.tunnelUp = true;
    seen.length = 0;
    await after(300, read());
    expect(seen).toHaveLength(1);
  });

  it("is refused in the service's own words, also where a stranger's refusal comes first", async () => {
    const REFUSAL = { code: 401, msg: '' };
    serveHosts({ a: { status: 401, body: '<html>' }, b: { status: 401, body: REFUSAL, bodyDelayMs: 500 } });
    expect(await after(1_000, bodyOf(read()))).toEqual([401, JSON.stringify(REFUSAL)]);
  });

  it('is asked for once more over a published origin', async () => {
    const hosts: Record<string, HostScript> = { a: REFUSED, b: REFUSED, c: {} };
    serveHosts(hosts);
    router.inputs.dynamicOrigins = ['https://c'];
    await router.fetch('/list');
    hosts['c'] = { fails: 'Connection reset' };
    const reading = read();
    hosts['c'] = {};
    expect((await reading).status).toBe(200);
  });
});

describe('over dynamic origins', () => {
  const hosts: Record<string, HostScript> = {};
  const choose = async (...origins: string[]) => {
    router.inputs.dynamicOrigins = origins;
    Object.assign(hosts, { a: REFUSED, b: REFUSED });
    return router.fetch('/list');
  };
  const current = () => router.preferred.status().current;

  beforeEach(() => {
    Object.keys(hosts).forEach((host) => delete hosts[host]);
  });

  it('goes on over the origin that answered its probe first, while it answers as the backend does', async () => {
    Object.assign(hosts, { c: { delayMs: 100 }, d: PORTAL, e: { delayMs: 50 } });
    const seen = serveHosts(hosts);
    expect(await bodyOf(after(1_000, choose('https://c', 'https://d', 'https://e')))).toEqual([200, expect.any(String)]);
    expect(markers('selected')).toMatchObject([
      { host: 'e', candidates: [{ host: 'c', fail: 'cancelled' }, { host: 'd', fail: 'malformed' }, { host: 'e', rttMs: 50 }] },
    ]);
    seen.length = 0;
    hosts['e'] = { status: 401, body: { code: 401, msg: '' } };
    expect((await router.fetch('/list')).status).toBe(401);
    expect(seen.map(({ host }) => host)).toEqual(['e']);
    expect(router.url('x')).toBe('https://e/x');
    expect(current()).toBe('e');
  });

  it('drops an origin after two spaced failures and leaves it out of the next choice', async () => {
    Object.assign(hosts, { c: {}, d: { delayMs: 900 } });
    serveHosts(hosts);
    await choose('https://c', 'https://d');
    hosts['c'] = PORTAL;
    for (const [waitMs, route] of [[0, 'c'], [30_000, 'c'], [60_000, 'builtin']] as const) {
      await pass(waitMs);
      await expect(router.fetch('/list')).rejects.toMatchObject({ httpStatus: 200, timedOut: false });
      expect(current()).toBe(route);
    }
    expect(markers('cleared')).toMatchObject([{ reason: 'strikes', served: 1, strikeFails: ['malformed', 'malformed'] }]);
    hosts['c'] = {};
    await after(2_000, router.fetch('/list'));
    expect(current()).toBe('d');
  });

  it('goes back to an origin that was dropped when there is no other', async () => {
    hosts['c'] = {};
    serveHosts(hosts);
    await choose('https://c');
    hosts['c'] = REFUSED;
    for (const waitMs of [0, 60_000]) {
      await pass(waitMs);
      await expect(router.fetch('/list')).rejects.toMatchObject({ kind: 'refused' });
    }
    expect(current()).toBe('builtin');
    hosts['c'] = {};
    expect((await router.fetch('/list')).status).toBe(200);
  });

  it('still drops a dead origin after the clock was set back', async () => {
    hosts['c'] = {};
    serveHosts(hosts);
    await choose('https://c');
    hosts['c'] = PORTAL;
    const fail = () => expect(router.fetch('/list')).rejects.toMatchObject({ httpStatus: 200 });
    await fail();
    jest.setSystemTime(Date.now() - 3_600_000);
    await fail();
    await pass(60_000);
    await fail();
    expect([current(), router.preferred.isQuarantined('https://c')]).toEqual(['builtin', true]);
    jest.setSystemTime(Date.now() - 3_600_000);
    expect(router.preferred.isQuarantined('https://c')).toBe(false);
  });

  it('leaves an origin that the service has withdrawn, also one that is only just being chosen', async () => {
    Object.assign(hosts, { c: {}, d: {} });
    const seen = serveHosts(hosts);
    await choose('https://c', 'https://d');
    const chosen = `https://${current()}`;
    router.setDynamicOrigins([chosen, 'https://e']);
    expect(`https://${current()}`).toBe(chosen);
    router.setDynamicOrigins(['https://e']);
    expect([current(), markers('cleared')]).toMatchObject(['builtin', [{ reason: 'withdrawn' }]]);

    hosts['c'] = { delayMs: 500 };
    const request = choose('https://c');
    await pass(100);
    router.setDynamicOrigins(['https://e']);
    seen.length = 0;
    await expect(after(1_000, request)).rejects.toMatchObject({ kind: 'refused' });
    expect([current(), seen]).toEqual(['builtin', []]);
  });

  it.each([
    ['time out', { delayMs: 60_000 }],
    ['refuse', REFUSED],
  ])('finds the successor of a withdrawn origin at once, while the built-in ones %s', async (_, blocked) => {
    hosts['c'] = {};
    const seen = serveHosts(hosts);
    await choose('https://c');
    Object.assign(hosts, { a: blocked, b: blocked, d: { delayMs: 500 } });
    seen.length = 0;
    router.setDynamicOrigins(['https://d']);
    router.setDynamicOrigins(['https://d']);
    const calls = ['/login', '/ticket'].map((path) => router.fetch(path, { method: 'POST', sendOnce: true }));
    const replies = await after(1_000, Promise.all([...calls, router.fetch('/list')]));
    expect(replies.map(({ status }) => status)).toEqual([200, 200, 200]);
    expect(seen.map(({ host }) => host)).toEqual(['d', 'd', 'd', 'd']);
  });

  it('holds no request up for long when the successors are dead, nor one whose caller has stopped', async () => {
    hosts['c'] = {};
    serveHosts(hosts);
    await choose('https://c');
    Object.assign(hosts, { a: {}, d: { delayMs: 60_000 } });
    router.setDynamicOrigins(['https://d']);
    const caller = new AbortController();
    const stopped = router.fetch('/notice', { method: 'POST', sendOnce: true, signal: caller.signal });
    const order = router.fetch('/order', { method: 'POST', sendOnce: true });
    caller.abort();
    await expect(stopped).rejects.toMatchObject({ kind: 'aborted' });
    expect((await after(5_000, order)).status).toBe(200);
  });

  it('waits for the search that finds an origin, and not only for one that has found none', async () => {
    const reset: HostScript = { fails: 'Connection reset' };
    Object.assign(hosts, { a: reset, b: reset, c: { delayMs: 500 } });
    serveHosts(hosts);
    router.inputs.dynamicOrigins = ['https://c'];
    router.setTunnelUp(true);
    router.setTunnelUp(false);
    router.fetch('/version').catch(() => undefined);
    expect((await after(1_000, router.fetch('/devices', { sendOnce: true }))).status).toBe(200);
  });

  it('loses one call to silent built-in origins, not the next one as well', async () => {
    Object.assign(hosts, { a: { delayMs: 60_000 }, b: { delayMs: 60_000 }, c: { delayMs: 1_000 } });
    serveHosts(hosts);
    router.inputs.dynamicOrigins = ['https://c'];
    const login = () => router.fetch('/login', { method: 'POST', sendOnce: true });
    await expect(after(12_000, login())).rejects.toMatchObject({ kind: 'timeout' });
    expect((await after(2_000, login())).status).toBe(200);
  });

  it('sends what no built-in origin took over the one that is found, and what may have arrived nowhere else', async () => {
    Object.assign(hosts, { a: REFUSED, b: REFUSED, c: {} });
    const seen = serveHosts(hosts);
    router.inputs.dynamicOrigins = ['https://c'];
    const order = (target: string) => router.fetch(target, { method: 'POST', sendOnce: true });
    expect((await order('/order')).status).toBe(200);
    router.preferred.clearApiRoute('test');
    expect((await order('https://a/order?x')).status).toBe(200);
    router.preferred.clearApiRoute('test');
    hosts['b'] = { fails: 'Connection reset' };
    await expect(order('/order')).rejects.toMatchObject({ kind: 'reset' });
    const orders = seen.filter(({ init }) => init.method === 'POST').map(({ host, path }) => host + path);
    expect(orders).toEqual(['a/order', 'b/order', 'c/order', 'a/order?x', 'c/order?x', 'a/order', 'b/order']);
  });

  it('does not hold a late failure of one choice against the next', async () => {
    hosts['c'] = {};
    serveHosts(hosts);
    await choose('https://c');
    hosts['c'] = { delayMs: 500_000 };
    const late = router.fetch('/list', { timeoutMs: 70_000 });
    router.clearForMemberDenied('member_denied');
    hosts['c'] = {};
    await choose('https://c');
    hosts['c'] = REFUSED;
    await expect(router.fetch('/list')).rejects.toMatchObject({ kind: 'refused' });
    await expect(after(70_000, late)).rejects.toMatchObject({ kind: 'timeout' });
    expect(router.preferred.status()).toMatchObject({ current: 'c', strikes: 1 });
  });

  it('takes "not modified" for an answer only when it was asked for', async () => {
    hosts['c'] = {};
    serveHosts(hosts);
    await choose('https://c');
    hosts['c'] = { status: 304, body: '' };
    expect((await router.fetch('/list', { headers: { 'If-None-Match': '"1"' } })).status).toBe(304);
    await expect(router.fetch('/list')).rejects.toMatchObject({ httpStatus: 304 });
  });

  it('waits for the stored origins, but not for ever', async () => {
    hosts['c'] = {};
    serveHosts(hosts);
    router.inputs.hydration = new Promise(() => undefined);
    const request = choose();
    await pass(2_999);
    router.inputs.dynamicOrigins = ['https://c'];
    expect((await after(1, request)).status).toBe(200);
  });

  it.each(['/order', 'https://a/order'])('probes once for one bad network, though %s fails later', async (target) => {
    hosts['a'] = { ...REFUSED, delayMs: 5_000 };
    serveHosts(hosts);
    const slow = router.fetch(target, { method: 'POST' });
    await expect(choose('https://c')).rejects.toMatchObject({ kind: 'refused' });
    await expect(after(6_000, slow)).rejects.toMatchObject({ kind: 'refused' });
    expect(markers('selected')).toHaveLength(1);
  });

  it('prefers the built-in origins after the tunnel has changed', async () => {
    Object.assign(hosts, { c: {} });
    serveHosts(hosts);
    router.setTunnelUp(true);
    await choose('https://c');
    expect(current()).toBe('c');
    Object.assign(hosts, { a: REFUSED, b: { delayMs: 700 } });
    router.setTunnelUp(false);
    await pass(1_000);
    expect(current()).toBe('builtin');
    expect(markers('selected').at(-1)).toMatchObject({ trigger: 'vpn_change', host: 'builtin', vpnUp: false });
  });

  it.each([
    [true, 'builtin'],
    [false, 'c'],
  ])('has slow ones answer in their own time only through a tunnel (%s), where all the others would move too', async (up, route) => {
    Object.assign(hosts, { a: { delayMs: 2_400 }, b: { delayMs: 2_400 }, c: { delayMs: 2_300 } });
    serveHosts(hosts);
    router.inputs.dynamicOrigins = ['https://c'];
    router.setTunnelUp(!up);
    router.setTunnelUp(up);
    await pass(3_000);
    expect(current()).toBe(route);
  });

  it('leaves them behind when they are silent after the tunnel has gone, so that no request is lost on them', async () => {
    Object.assign(hosts, { a: { delayMs: 60_000 }, b: { delayMs: 60_000 }, c: { delayMs: 100 } });
    serveHosts(hosts);
    router.inputs.dynamicOrigins = ['https://c'];
    router.setTunnelUp(true);
    router.setTunnelUp(false);
    const connect = [{ method: 'POST', sendOnce: true }, { sendOnce: true, memberTicketRetry: true }];
    const replies = Promise.all(connect.map((options) => router.fetch('/login', options)));
    expect((await after(2_500, replies)).map(({ status }) => status)).toEqual([200, 200]);
  });

  it('lets a choice that took too long change nothing', async () => {
    Object.assign(hosts, { c: { delayMs: 70_000 }, d: {} });
    serveHosts(hosts);
    router.inputs.dynamicOrigins = ['https://c'];
    Object.assign(hosts, { a: REFUSED, b: REFUSED });
    const slow = router.fetch('/list', { timeoutMs: 100_000 });
    slow.catch(() => undefined);
    await pass(66_000);
    router.inputs.dynamicOrigins = ['https://d'];
    expect((await router.fetch('/list')).status).toBe(200);
    await pass(5_000);
    expect(current()).toBe('d');
    expect(markers('selected')).toHaveLength(1);
    expect([router.clearForMemberDenied('member_denied'), router.clearForMemberDenied('again')]).toEqual([true, false]);
  });

  it('cannot probe in a build without a version-check route', async () => {
    native.box = { rc: { ...rc, r: {} } };
    const seen = serveHosts(hosts);
    await expect(choose('https://c')).rejects.toMatchObject({ kind: 'refused' });
    expect(markers('selected')).toMatchObject([{ probePathInvalid: true, poolEmpty: false }]);
    expect(seen.map(({ host }) => host)).toEqual(['a', 'b']);
  });

  it('tries published origins as soon as they come when the last request has reached no built-in one', async () => {
    const reset: HostScript = { fails: 'Connection reset' };
    Object.assign(hosts, { a: reset, b: reset, c: {}, d: { delayMs: 500 } });
    const seen = serveHosts(hosts);
    const login = () => router.fetch('/login', { method: 'POST', sendOnce: true });
    await expect(router.fetch('/version')).rejects.toMatchObject({ kind: 'reset' });
    router.setDynamicOrigins(['https://c']);
    expect((await login()).status).toBe(200);
    expect(seen.at(-1)).toMatchObject({ host: 'c', path: '/login' });

    // A built-in one that answers is as good, and a search that runs is left alone.
    router = new BackendRouter();
    hosts['b'] = {};
    await router.fetch('/version');
    router.setDynamicOrigins(['https://c']);
    await pass(100);
    expect(current()).toBe('builtin');
    hosts['b'] = reset;
    router.inputs.dynamicOrigins = ['https://d'];
    const list = router.fetch('/list');
    await pass(100);
    router.setDynamicOrigins(['https://d', 'https://e']);
    expect((await after(1_000, list)).status).toBe(200);
  });

  it('asks for a member ticket again and then over a dynamic origin, but only through a tunnel', async () => {
    Object.assign(hosts, { c: {} });
    const seen = serveHosts(hosts);
    router.inputs.dynamicOrigins = ['https://c'];
    const ask = () => router.fetch('https://a/ticket?v=3', { method: 'POST', memberTicketRetry: true });
    hosts['a'] = { fails: 'Connection reset' };
    await expect(ask()).rejects.toMatchObject({ kind: 'reset' });
    await pass(0);
    router.preferred.clearApiRoute('test');
    seen.length = 0;
    router.inputs.tunnelUp = true;
    expect((await ask()).status).toBe(200);
    expect(seen.filter(({ init }) => init.method === 'POST').map(({ host, path }) => host + path)).toEqual([
      'a/ticket?v=3',
      'a/ticket?v=3',
      'c/ticket?v=3',
    ]);
    expect(router.ticketRetry.dynamicTried).toBe(1);
  });
});
