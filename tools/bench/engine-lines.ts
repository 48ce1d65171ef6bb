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

/** What its own file holds while nothing gets through, which is when reports are sent: profiles ask for warnings only. */
const OUTAGE = [
  'ERROR[0017] [31415926 5s] connection: open outbound connection: dial tcp 203.0.113.9:443: i/o timeout',
  'ERROR[0017] [27182818 5s] dns: exchange failed for www.example.com. IN A: context deadline exceeded',
  'ERROR[0017] outbound/urltest[proxy]: outbound sk6-direct unavailable: context deadline exceeded',
  'ERROR[0018] [16180339 1s] connection: handshake failed: read tcp 10.0.0.2:40000->198.51.100.7:443: read: connection reset by peer',
];

export function linesOfOutage(turn: number): string[] {
  return [...OUTAGE, EVENTS[turn % EVENTS.length] ?? ''].filter((line) => /^(?:ERROR|WARN)/.test(line));
}

/** What it holds while a node turns the member away. */
export const LINES_OF_DENIAL = [
  'ERROR[0017] [31415926 15ms] connection: open outbound connection: member-v3 entitlement denied',
  'ERROR[0017] [27182818 15ms] dns: exchange failed for www.example.com. IN A: member-v3 entitlement denied',
  'ERROR[0017] outbound/urltest[proxy]: outbound sk6-direct unavailable: member-v3 entitlement denied',
];

/** The line as it reads in a later turn: at that uptime of the engine, and of a connection of that turn's own. */
export function inTurn(line: string, turn: number, uptime: number): string {
  return line
    .replace(/\[\d+\]/, `[${String(uptime).padStart(4, '0')}]`)
    .replace(/ \[(\d+) /, (_, id: string) => ` [${Number(id) + turn} `);
}

/** The line with its level and its connection's number coloured, as the engine writes it for a terminal. */
export function withColours(line: string): string {
  return line.replace(/^[A-Z]+/, '\u001b[36m$&\u001b[0m').replace(/ \[(\d+) /, ' [\u001b[38;5;141m$1\u001b[0m ');
}
