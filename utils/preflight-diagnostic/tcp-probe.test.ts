import { connect, createServer, type AddressInfo } from 'node:net';
import { playService } from '@/tests/fixtures/played-service';
import { native, type OpenTunnelTcp } from '@/tests/platform/native-modules';
import type { Fault } from '@/tools/service/faults';
import { probeTcpConnect } from './tcp-probe';

const openWith = (open: OpenTunnelTcp | null) => void (native.tunnelTcp = () => open);

afterEach(() => jest.useRealTimers());

test('a port that accepts is reached and left again; one that refuses is not', async () => {
  openWith((host, port) => connect(port, host));
  const server = createServer();
  const left = new Promise((resolve) => server.on('connection', (socket) => socket.resume().on('close', resolve)));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;

  expect(await probeTcpConnect('127.0.0.1', port)).toMatchObject({ ok: true, detail: 'tcp_connected_native' });
  await left;
  await new Promise((resolve) => server.close(resolve));
  expect(await probeTcpConnect('127.0.0.1', port)).toMatchObject({
    ok: false,
    errorKind: expect.stringContaining('ECONNREFUSED'),
  });
});

test('a socket that says nothing, and one that cannot be made', async () => {
  jest.useFakeTimers();
  const destroy = jest.fn();
  openWith(() => ({ on: () => undefined, destroy }));
  const silent = probeTcpConnect('192.0.2.1', 443);
  await jest.advanceTimersByTimeAsync(3_500);
  expect(await silent).toEqual({ ok: false, latencyMs: 3_500, errorKind: 'outer_timeout' });
  expect(destroy).toHaveBeenCalledTimes(1);

  openWith(() => {
    throw new Error('no module');
  });
  expect(await probeTcpConnect('192.0.2.1', 443)).toMatchObject({ ok: false, errorKind: 'native_throw:no module' });
});

test.each<[Fault, object]>([
  [{ status: 404 }, { ok: true, detail: 'https-fallback HTTP 404' }],
  [{ transport: 'tls' }, { ok: true, detail: 'tls_cert_mismatch_likely_ok' }],
  [{ transport: 'reset' }, { ok: false }],
  [{ transport: 'refused' }, { ok: false, errorKind: 'Failed to connect to ssl.peer.test' }],
])('without raw sockets, %j', async (fault, expected) => {
  openWith(null);
  playService().faults.set('outside', fault);
  expect(await probeTcpConnect('ssl.peer.test', 443)).toMatchObject(expected);
});
