/*
 * Runs the cold start probe against a simulated engine on fake time and checks what reaches the
 * backend. One node offers a reachable, a refusing and a too slow address. Calls of the mocked
 * reporter add up through the test, so the order of the probes matters.
 */
import { startSimulatedEngine } from '@/tests/platform/simulated-engine';
import { reportConnectivity } from '@/utils/connectivity-reporter';
import { runColdStartProbe } from './cold-start';

jest.mock('@/utils/connectivity-reporter', () => ({ reportConnectivity: jest.fn() }));

const protocols = [
  { type: 'trojan', tag: 'trojan', server: 'refusing.test', port: 443 },
  { type: 'anytls', port: 443 },
  { type: 'vless-reality', server: 'slow.test', port: 443 },
  { type: 'trojan', tag: 'second', server: 'node.test', port: 8443 },
];
const target = { serverIp: 'node.test', serverPort: 443, nodeConfigJson: JSON.stringify({ protocols }) };

async function probe(userId: number, connectedForMs = Infinity): Promise<void> {
  const startedAt = Date.now();
  const done = runColdStartProbe({ userId, nodeId: 7, target, isConnected: () => Date.now() - startedAt < connectedForMs });
  // The timers must run before the promise is awaited: fake time stands still otherwise, and the
  // pings would never settle.
  await jest.runAllTimersAsync();
  await done;
}

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

test("a node's protocols are reported once for each user, and only when the tunnel stood throughout", async () => {
  const engine = startSimulatedEngine();
  engine.ping('node.test', 40);
  engine.ping('refusing.test', 'TCP_PING_ECONNREFUSED');
  engine.ping('slow.test', 5_001);

  // The tunnel is gone before the measuring is over, so nothing is reported. The user is not
  // marked as done either, or the next probe would stay silent.
  await probe(1, 5_020);
  expect(reportConnectivity).not.toHaveBeenCalled();
  await probe(1);
  await probe(1);
  // The target's own address comes first, as "sk6-direct". The anytls entry has no server and is
  // left out; an entry without a tag goes by its type.
  const probeBatch = [
    { protocol: 'sk6-direct', ok: true, latencyMs: 40 },
    { protocol: 'trojan', ok: false, errorKind: 'tcp_refused' },
    { protocol: 'vless-reality', ok: false, errorKind: 'tcp_timeout' },
    { protocol: 'second', ok: true, latencyMs: 40 },
  ];
  const named = { eventType: 'latency_report', protocol: 'cold_start_probe', errorCode: 'cold_start_probe' };
  expect(jest.mocked(reportConnectivity).mock.calls).toEqual([[{ nodeId: 7, ...named, probeBatch }]]);
  await probe(2);
  expect(reportConnectivity).toHaveBeenCalledTimes(2);
});
