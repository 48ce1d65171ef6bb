/*
 * Checks `httpRequest` against a mocked `expo/fetch`: which failure kind a message becomes, which
 * addresses are asked, what headers and credentials go out, and when a body counts as whole. The
 * tests share one mock, so each sets its own reply or rejection first, then looks at the result or
 * at the calls the mock recorded.
 */
import { fetch as nativeFetch } from 'expo/fetch';
import { httpRequest, setHttpFetch } from './http';

jest.mock('expo/fetch', () => ({ fetch: jest.fn() }));

const transport = jest.mocked(nativeFetch);
type NativeReply = Awaited<ReturnType<typeof nativeFetch>>;

/**
 * The reply stays in place until the next one is set, so one call can serve several requests. It
 * has no `body` stream and therefore suits only requests without a `bodyLimit`.
 */
const answer = (body: string, headers: Record<string, string> = {}, status = 200) =>
  transport.mockResolvedValue({
    status,
    ok: status < 300,
    url: '',
    headers: new Headers(headers),
    arrayBuffer: jest.fn(async () => new TextEncoder().encode(body).buffer),
  } as unknown as NativeReply);

afterEach(() => setHttpFetch(null));

// Dotted host names are cut out first, then the first matching pattern in `KINDS` wins. "failed to
// connect … after 10000ms" also fits "refused", but "timeout" is tried earlier; `timeout.a.test`
// is cut out, so that message stays "refused".
test.each([
  ['Unable to resolve host "a.test": No address associated with hostname', 'dns'],
  ['Failed to connect to a.test/203.0.113.9:443', 'refused'],
  ['failed to connect to /203.0.113.9 (port 443) from /10.0.0.2 (port 39474) after 10000ms', 'timeout'],
  ['timeout', 'timeout'],
  ["Redirect is not allowed when redirect mode is 'error'", 'redirect'],
  ['java.net.ProtocolException: Too many follow-up requests: 21', 'redirect'],
  ['java.net.UnknownHostException: redirector.a.test', 'dns'],
  ['java.net.ConnectException: Failed to connect to timeout.a.test/203.0.113.9:443', 'refused'],
  ['java.net.SocketException: Connection reset', 'reset'],
  ['SSL handshake aborted: ssl=0x7b: I/O error during system call, Connection reset by peer', 'reset'],
  ['read ECONNRESET', 'reset'],
  ['java.security.cert.CertPathValidatorException: Trust anchor for certification path not found.', 'tls'],
  ['Hostname 203.0.113.9 not verified:\n subjectAltNames: [redirector.a.test]', 'tls'],
  ['write EPROTO 80:error:0A00010B:SSL routines:ssl3_get_record:wrong version number', 'tls'],
  ['SSL handshake timed out', 'timeout'],
  ['unexpected end of stream on https://ssl.reset.a.test/...', 'network'],
])('%s: %s', async (message, kind) => {
  transport.mockRejectedValue(new Error(`fetch failed: ${message}`));
  await expect(httpRequest('https://a.test/')).rejects.toMatchObject({ name: 'HttpFailure', kind });
});

test("no request passes through the phone's disk cache, unless its caller says how", async () => {
  const sentWith = async (headers?: Record<string, string>) => {
    answer('');
    await httpRequest('https://a.test/', { headers });
    return transport.mock.lastCall?.[1]?.headers;
  };
  expect(await sentWith({ Accept: 'text/plain' })).toEqual({ Accept: 'text/plain', 'Cache-Control': 'no-store' });
  // Header names are compared without regard to case, so no second header joins the caller's own.
  expect(await sentWith({ 'cache-control': 'no-cache' })).toEqual({ 'cache-control': 'no-cache' });
});

test('no request keeps or sends cookies', async () => {
  answer('');
  await httpRequest('https://a.test/');
  expect(transport.mock.lastCall?.[1]).toMatchObject({ credentials: 'omit' });
});

describe('plain http', () => {
  const isSent = async (url: string, cleartext?: boolean) => {
    // Calls left from an earlier request would spoil the count below.
    transport.mockClear();
    answer('');
    // A refused address rejects before the transport is called; the count tells the outcome, so
    // the rejection is dropped.
    await httpRequest(url, { cleartext }).catch(() => undefined);
    return transport.mock.calls.length === 1;
  };

  // The last address names the disk host only in its query. The host that is checked is `a.test`,
  // so it may pass.
  test.each(['http://a.test/', 'HTTP://203.0.113.9:80', 'http://[2001:db8::1]:80/', 'http://a.test/?u=http://filesystem.local/'])(
    '%s is asked only by a caller that says so',
    async (url) => expect([await isSent(url), await isSent(url, true)]).toEqual([false, true]),
  );

  // The transport answers these from the phone's own disk.
  test.each([
    'http://filesystem.local/data/user/0/app/files/logs/app.log',
    'http://FileSystem.Local./data/a.log',
    'http://filesystem.localdata/user/0/a.log',
    'http://filesystem.local:80/data/a.log',
    'http://%66ilesystem.local/data/a.log',
    'http://ｆilesystem.local/data/a.log',
    'http://a.test\\@filesystem.local/data/a.log',
    ' http://filesystem.local/data/a.log',
    'file:///data/a.log',
  ])('%s is asked by nobody', async (url) => expect(await isSent(url, true)).toBe(false));
});

test('a body is fetched once and read as often as wanted', async () => {
  answer('{"a":1}', { 'content-length': '7' }, 503);
  const reply = await httpRequest('https://a.test/');
  expect([reply.status, await reply.json(), await reply.text()]).toEqual([503, { a: 1 }, '{"a":1}']);
});

test('a body that broke off is no body', async () => {
  // Only 4 of the 7 promised bytes arrive, so reading rejects.
  answer('{"a"', { 'content-length': '7' });
  await expect((await httpRequest('https://a.test/')).text()).rejects.toMatchObject({ kind: 'network' });
  // The length in a HEAD reply promises no body, so the same 4 bytes pass.
  expect(await (await httpRequest('https://a.test/', { method: 'HEAD' })).text()).toBe('{"a"');
});

test('nor is one that was aborted, whether the transport hands over a part of it or never answers', async () => {
  const send = async (arrayBuffer: () => Promise<ArrayBuffer>) => {
    const controller = new AbortController();
    // Without a `content-length` nothing is promised, so only the signal can make these reads
    // fail.
    transport.mockResolvedValue({ status: 200, headers: new Headers(), arrayBuffer } as unknown as NativeReply);
    return { controller, reply: await httpRequest('https://a.test/', { signal: controller.signal }) };
  };
  const during = await send(async () => new ArrayBuffer(3));
  // Not awaited, so that the read begins before the abort; the signal is looked at again once the
  // 3 bytes are in.
  const reading = during.reply.text();
  during.controller.abort();
  await expect(reading).rejects.toMatchObject({ kind: 'aborted' });

  // This read would never settle, so the test ends only because an aborted signal keeps it from
  // starting.
  const before = await send(() => new Promise(() => undefined));
  before.controller.abort();
  await expect(before.reply.text()).rejects.toMatchObject({ kind: 'aborted' });
});

// Parts have 100 bytes and the limit is 1000. Ten parts only reach the limit, the eleventh passes
// it, and the reader is cancelled. Three parts take a fourth, empty read to find the end.
test.each([
  ['ends soon after the limit', 5_000, 11, 1],
  ['within the limit is whole', 3, 4, 0],
])('a limited body %s, also when nobody reads it', async (_, parts, reads, cancels) => {
  let left = parts;
  const reader = {
    read: jest.fn(async () => (left-- > 0 ? { value: new Uint8Array(100) } : {})),
    cancel: jest.fn(async () => undefined),
  };
  const body = { getReader: () => reader };
  transport.mockResolvedValue({ status: 404, headers: new Headers(), body } as unknown as NativeReply);
  const reply = await httpRequest('https://a.test/', { bodyLimit: 1_000 });
  // Counted before `bytes()` is called here, which shows that the request itself took the body in.
  expect([reader.read.mock.calls.length, reader.cancel.mock.calls.length]).toEqual([reads, cancels]);
  // The part that passes the limit is kept whole: 1100 bytes, or 300 for the short body.
  expect(await reply.bytes()).toHaveLength(Math.min(parts, 11) * 100);
});
