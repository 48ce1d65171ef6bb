import { MAIN_URLTEST_GROUP } from '@/settings/engine';
import { withoutColours } from '@/utils/logs/engine-log';
import { MEMBER_RT_CONN_ID_RE, MEMBER_RT_DENIED_LITERAL, MEMBER_RT_DNS_LINE_RE } from '@/utils/tunnel/engine';
import type { MemberRtCause } from './types';

/** All lines without a connection's number count as one connection. */
export const MEMBER_RT_NO_CONN_KEY = 'noid';
export const MEMBER_RT_PROBE_GROUP = MAIN_URLTEST_GROUP;

export const MEMBER_RT_PROBE_LINE_RE = /outbound\/urltest\[([^\]]*)\]: outbound (\S+) unavailable:/;
/** A reset by the other end, unless that lies in the network of the tunnel's own interface. */
export const MEMBER_RT_B_LINE_RE =
  /handshake failed: .*\b(?:read|write) tcp[46]? [0-9.]+:\d+->(?!172\.19\.)[0-9.]+:\d+: (?:wsarecv|wsasend|read|write): .*(?:forcibly closed by the remote host|connection reset by peer)/;
/** A handshake that fails with one of these was merely closed. */
export const MEMBER_RT_BUNK_EXCLUDE: readonly string[] = [
  'EOF',
  'software caused connection abort',
  'context canceled',
  'websocket: close 1000 (normal)',
  'force closed',
  'i/o timeout',
];

const TO_OWN_INTERFACE = '->172.19.';
const LEVEL_TAG = /\b(?:TRACE|DEBUG|INFO|WARN|WARNING|ERROR|FATAL|PANIC)\[(\d+)\]/;
const WRAPPER = /^LogEntry\{Level:\d+,Message:/;
const WRAPPER_END = ',}';

export type MemberRtLineClass = {
  /** Of the engine, in whole seconds. */
  uptime: number | null;
  reload: boolean;
} & Finding;

type Finding =
  | { kind: 'none'; key: null; denied?: undefined }
  /** The key is the connection's number, and for "c" the tag of the leg. */
  | { kind: MemberRtCause; key: string; denied?: boolean };

const NOTHING: Finding = { kind: 'none', key: null };

/** The line without its colours and its wrapper. */
export function memberRtPlain(line: string | null | undefined): string {
  const text = withoutColours(line ?? '');
  const wrapper = WRAPPER.exec(text)?.[0];
  if (!wrapper) return text;
  return text.slice(wrapper.length, text.endsWith(WRAPPER_END) ? -WRAPPER_END.length : undefined);
}

function causeOfConnection(text: string): MemberRtCause | null {
  if (text.includes(MEMBER_RT_DENIED_LITERAL)) return 'a';
  if (!text.includes('handshake failed')) return null;
  if (MEMBER_RT_B_LINE_RE.test(text)) return 'b';
  const isOrdinary = text.includes(TO_OWN_INTERFACE) || MEMBER_RT_BUNK_EXCLUDE.some((words) => text.includes(words));
  return isOrdinary ? null : 'b-unknown';
}

function findingOf(text: string): Finding {
  const probe = MEMBER_RT_PROBE_LINE_RE.exec(text);
  if (probe) {
    if (probe[1] !== MEMBER_RT_PROBE_GROUP || text.includes('context canceled')) return NOTHING;
    return { kind: 'c', key: probe[2] ?? '', denied: text.includes(MEMBER_RT_DENIED_LITERAL) };
  }
  const kind = causeOfConnection(text);
  if (!kind || MEMBER_RT_DNS_LINE_RE.test(text)) return NOTHING;
  return { kind, key: MEMBER_RT_CONN_ID_RE.exec(text)?.[1] ?? MEMBER_RT_NO_CONN_KEY };
}

export function classifyPlainText(text: string): MemberRtLineClass {
  const uptime = LEVEL_TAG.exec(text)?.[1];
  const reload = text.includes('reload finished');
  return { uptime: uptime === undefined ? null : Number(uptime), reload, ...findingOf(text) };
}

export function classifyMemberRtLine(line: string | null | undefined): MemberRtLineClass {
  return classifyPlainText(memberRtPlain(line));
}
