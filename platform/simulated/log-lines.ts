import { MAIN_URLTEST_GROUP } from '@/settings/engine';

/** In the engine's own order: a level's number is its place. */
export const LOG_LEVELS = ['PANIC', 'FATAL', 'ERROR', 'WARN', 'INFO', 'DEBUG', 'TRACE'] as const;
type LogLevel = (typeof LOG_LEVELS)[number];

export interface EngineLine {
  level: LogLevel;
  text: string;
  /** Number of the connection that the line is about. */
  connection?: number;
}

export interface LineForm {
  /** Whether the line comes in the engine's entry wrapper; it does unless a test says otherwise. */
  wrapped?: boolean;
  colored?: boolean;
  /** Delivered so late; the line bears the time at which it was written. */
  delayMs?: number;
}

/** The line as the engine writes it: level, seconds since the engine's start, connection, text. */
export function writeLine({ level, text, connection }: EngineLine, uptimeSeconds: number, colored = false): string {
  const name = colored ? `\u001b[36m${level}\u001b[0m` : level;
  const about = connection === undefined ? '' : `[${connection} ${connection % 90}ms] `;
  return `${name}[${String(uptimeSeconds).padStart(4, '0')}] ${about}${text}`;
}

export function toConsoleEvent(line: EngineLine, uptimeSeconds: number, { wrapped = true, colored }: LineForm = {}) {
  const written = writeLine(line, uptimeSeconds, colored);
  const entry = wrapped ? `LogEntry{Level:${LOG_LEVELS.indexOf(line.level)},Message:${written},}` : written;
  return { level: line.level.toLowerCase(), message: `[singbox] ${entry}` };
}

const DENIED = 'member-v3 entitlement denied';
const EXPIRED = 'connect ticket expired';
const onConnection = (level: LogLevel, connection: number, text: string): EngineLine => ({ level, connection, text });
const urlTest = (group: string) => `outbound/urltest[${group}]: `;

/** What the engine says about the things that the app listens for. */
export const lines = {
  available: (tag: string, ms: number, group = MAIN_URLTEST_GROUP): EngineLine => ({
    level: 'INFO',
    text: `${urlTest(group)}outbound ${tag} available: ${ms}ms`,
  }),
  unavailable: (tag: string, reason = 'context deadline exceeded', group = MAIN_URLTEST_GROUP): EngineLine => ({
    level: 'ERROR',
    text: `${urlTest(group)}outbound ${tag} unavailable: ${reason}`,
  }),
  /** A URL test that the service refused. */
  probeDenied: (tag: string, group = MAIN_URLTEST_GROUP): EngineLine => lines.unavailable(tag, DENIED, group),
  probeExpired: (tag: string, group = MAIN_URLTEST_GROUP): EngineLine => lines.unavailable(tag, EXPIRED, group),
  selected: (tag: string, group = MAIN_URLTEST_GROUP): EngineLine => ({
    level: 'INFO',
    text: `${urlTest(group)}urltest selected ${tag}`,
  }),
  dial: (connection: number, type: string, tag: string, target = '203.0.113.9:443') =>
    onConnection('INFO', connection, `outbound/${type}[${tag}]: outbound connection to ${target}`),
  denied: (connection: number) =>
    onConnection('ERROR', connection, `connection: open outbound connection: ${DENIED}`),
  dnsDenied: (connection: number) =>
    onConnection('ERROR', connection, `dns: exchange failed for example.com. IN A: ${DENIED}`),
  authorizationUnavailable: (connection: number) =>
    onConnection('ERROR', connection, 'connection: open outbound connection: member-v3 authorization unavailable'),
  handshakeReset: (connection: number) =>
    onConnection(
      'ERROR',
      connection,
      'connection: handshake failed: read tcp 10.0.0.2:40000->198.51.100.7:443: read: connection reset by peer',
    ),
  handshakeFailed: (connection: number) =>
    onConnection('ERROR', connection, 'connection: handshake failed: remote error: tls: bad certificate'),
  ticketExpired: (connection: number) =>
    onConnection('WARN', connection, `connection: open outbound connection: ${EXPIRED}`),
  reloaded: (): EngineLine => ({ level: 'INFO', text: 'reload finished' }),
};
