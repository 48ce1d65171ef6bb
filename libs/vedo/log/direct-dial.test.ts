import { lines, toConsoleEvent, type EngineLine } from '@/platform/simulated/log-lines';
import { fired } from '@/tests/fixtures/fired-markers';
import { registerProbeFlight } from '@/utils/probe-flight-registry';
import { createLogWatch } from '.';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

test("a failed direct dial is told from the app's own probes by its address or its sniffed host", () => {
  const ignore = () => undefined;
  const log = createLogWatch({ writeAppLog: ignore, receiveMarker: ignore, reportDeniedNode: ignore, egressDied: ignore });
  const hear = (line: EngineLine) => log.receive(toConsoleEvent(line, 12).message);
  let connection = 0;
  function failDial(ip: string, host: string | null, outbound = 'direct'): void {
    connection += 1;
    if (host) hear({ level: 'DEBUG', connection, text: `router: sniffed protocol: tls, domain: ${host}` });
    hear(lines.dial(connection, outbound, outbound, `${ip}:443`));
    hear({ level: 'ERROR', connection, text: `connection: open outbound connection: dial tcp ${ip}:443: i/o timeout` });
  }
  registerProbeFlight('by-host', 'https://example.com/');
  registerProbeFlight('by-address', '192.0.2.1');
  failDial('192.0.2.9', null);

  log.watchDirectDials();
  failDial('192.0.2.9', null, 'trojan');
  failDial('192.0.2.9', 'www.example.com');
  failDial('192.0.2.1', null);
  failDial('192.0.2.9', 'bank.test');
  failDial('192.0.2.9', 'shop.test');
  failDial('192.0.2.9', null);
  expect(fired('vpn-direct-dial-failed')).toEqual([
    { source: 'probe_self', probe_name: 'by-host' },
    { source: 'probe_self', probe_name: 'by-address' },
    { source: 'app_traffic', probe_name: null },
    { source: 'unknown', probe_name: null },
  ]);
});
