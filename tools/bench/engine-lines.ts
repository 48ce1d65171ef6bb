/** What the engine writes for each connection of a device. */
const CONNECTION = [
  'INFO[0012] [31415926 0ms] inbound/tun[tun-in]: inbound connection from 172.19.0.1:43210',
  'INFO[0012] [31415926 0ms] inbound/tun[tun-in]: inbound connection to 142.250.1.100:443',
  'DEBUG[0012] [31415926 1ms] router: sniffed protocol: tls, domain: www.example.com',
  'DEBUG[0012] [31415926 1ms] router: match[7] inbound=tun-in => route(proxy)',
  'DEBUG[0012] [27182818 2ms] dns: exchanged A www.example.com. 300 IN A 142.250.1.100',
  'INFO[0013] [31415926 2ms] outbound/vless[vless-fb-2]: outbound connection to www.example.com:443',
  'DEBUG[0014] [31415926 5ms] connection: connection upload finished',
  'DEBUG[0014] [31415926 5ms] connection: connection download closed',
];

/** What it writes now and then, a credential among it. */
const EVENTS = [
  'INFO[0013] outbound/urltest[proxy]: outbound sk6-direct available: 132ms',
  'ERROR[0013] [27182818 5s] connection: open outbound connection: dial tcp 203.0.113.9:443: i/o timeout',
  'INFO[0014] network: updated default interface wlan0, index 24',
  'WARN[0014] outbound/vless[vless-fb-2]: refused: {"uuid":"2f1c9a52-0d4e-4a53-9a3e-0c7be12f3a11","port":443}',
  'TRACE[0015] cache-file: saved selected outbound',
];

/** The lines around one connection, and one of the others. */
export function linesOfTurn(turn: number): string[] {
  return [...CONNECTION, EVENTS[turn % EVENTS.length] ?? ''];
}
