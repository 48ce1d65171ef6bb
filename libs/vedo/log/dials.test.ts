import { lines, toConsoleEvent, type EngineLine } from '@/platform/simulated/log-lines';
import { fired } from '@/tests/fixtures/fired-markers';
import { fireMarker } from '@/utils/fire-marker';
import { recordProbeResolution, registerProbeFlight } from '@/utils/probe-flight-registry';
import { createLogWatch } from '.';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));

const ignore = () => undefined;
const hear = (line: EngineLine) => log.receive(toConsoleEvent(line, 12).message);

let log: ReturnType<typeof createLogWatch>;

beforeEach(() => {
  jest.useFakeTimers();
  const others = { writeAppLog: ignore, receiveMarker: ignore, reportDeniedNode: ignore, egressDied: ignore };
  log = createLogWatch({ ...others, fireMarker });
});
afterEach(() => jest.useRealTimers());

test("a failed direct dial is told from the app's own probes by its address or its sniffed host", () => {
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

test("an egress leg's dial for a Google host is set beside the app's own lookup, each finding once", () => {
  let connection = 0;
  function dial(host: string, ip: string, leg = 'hy2-ge-7'): void {
    connection += 1;
    hear({ level: 'DEBUG', connection, text: `router: sniffed protocol: tls, domain: ${host}` });
    hear(lines.dial(connection, 'hysteria2', leg, `${ip}:443`));
  }
  recordProbeResolution('m.youtube.com', '142.250.1.1');
  log.watchDirectDials();

  dial('bank.test', '127.0.0.1');
  dial('m.youtube.com', '127.0.0.1', 'hysteria2');
  dial('m.youtube.com', '111.13.0.1');
  dial('m.youtube.com', '111.13.0.2');
  dial('fonts.gstatic.com', '142.250.1.1');
  expect(fired('vpn-google-egress-dial')).toMatchObject([
    { dialed_ip_class: 'other', probe_ip_class: 'google_cidr', carrier_reverse_proxy_suspected: true },
    { dialed_ip_class: 'google_cidr', probe_ip_class: 'not_probed', carrier_reverse_proxy_suspected: false },
  ]);
});
