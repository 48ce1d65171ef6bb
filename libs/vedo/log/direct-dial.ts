import { matchActiveProbe } from '@/utils/probe-flight-registry';
import { MEMBER_RT_CONN_ID_RE } from '@/utils/tunnel/engine';
import type { EngineLine, FireMarker } from './engine-line';

const DIRECT_MARK = 'outbound/direct[';
const HOST_MARK = ' domain: ';
const SNIFFED_HOST = /router: sniffed .* domain: ([\w.-]+)/;
const FAILED_DIAL = /\bdial (?:tcp|udp)\d? \[?([\da-f.:]+)\]?:\d+: /;
const MOST_FLOWS = 256;
/** An outage fails every dial: one marker for each source tells as much. */
const MARKER_EVERY_MS = 10_000;

/** Tells of a failed dial past the tunnel whether it was one of the app's own probes or another app's traffic. */
export function createDirectDialWatch(fireMarker: FireMarker) {
  const flows = new Map<string, { host: string | null; isDirect: boolean }>();
  const markedAt = new Map<string, number>();

  /** The marker names neither host nor address: they are the user's business. */
  function report(host: string | null, ip: string): void {
    const probeName = matchActiveProbe({ host, ip });
    const source = probeName !== null ? 'probe_self' : host !== null ? 'app_traffic' : 'unknown';
    const now = Date.now();
    if (now - (markedAt.get(probeName ?? source) ?? -Infinity) < MARKER_EVERY_MS) return;
    markedAt.set(probeName ?? source, now);
    fireMarker('vpn-direct-dial-failed', { source, probe_name: probeName });
  }

  return {
    /** Whether a routine line tells of a flow's host or way out. */
    wants: (message: string): boolean => message.includes(HOST_MARK) || message.includes(DIRECT_MARK),

    observe({ text }: EngineLine): void {
      const id = MEMBER_RT_CONN_ID_RE.exec(text)?.[1];
      if (id === undefined) return;
      const known = flows.get(id);
      const host = SNIFFED_HOST.exec(text)?.[1] ?? known?.host ?? null;
      const isDirect = text.includes(DIRECT_MARK) || known?.isDirect === true;
      const failedIp = isDirect ? FAILED_DIAL.exec(text)?.[1] : undefined;
      if (failedIp !== undefined) return report(host, failedIp);
      if (host !== null || isDirect) flows.set(id, { host, isDirect });
      const [oldest] = flows.size > MOST_FLOWS ? flows.keys() : [];
      if (oldest !== undefined) flows.delete(oldest);
    },

    /** The host that was sniffed for this line's flow. */
    hostOf: (text: string): string | null => flows.get(MEMBER_RT_CONN_ID_RE.exec(text)?.[1] ?? '')?.host ?? null,

    forget: (): void => flows.clear(),
  };
}

export type DirectDialWatch = ReturnType<typeof createDirectDialWatch>;
