import { setTimeout as wait } from 'node:timers/promises';
import type { JsonRecord } from '@/utils/common/check';
import { playedPath, refusal, type Reply, type ServiceRequest } from './exchange';

/** What a request that reaches no server ends in; "drop" cuts the connection for real. */
export type TransportFault = 'dns' | 'refused' | 'timeout' | 'redirect' | 'drop';

export interface Fault {
  /** Waits so long before anything else happens. Alone it makes a right answer late. */
  delayMs?: number;
  /** How many requests it strikes; all of them when absent. */
  times?: number;
  transport?: TransportFault;
  /** Refuses with this error code, as the service itself would, with `data` beside it. */
  refuse?: string;
  data?: JsonRecord;
  /** Any other reply; with `refuse` it replaces the refusal's own status. */
  status?: number;
  headers?: Record<string, string>;
  body?: string | object;
  /** Sends the app on to this address. */
  redirectTo?: string;
}

type Target = Pick<ServiceRequest, 'method' | 'host' | 'path'>;

/**
 * Whether a request is meant by "POST /path", "/path", "https://host" or "https://host/path".
 * A path that ends with "*" stands for all that begin like it.
 */
export function isMeant(where: string, { method, host, path }: Target): boolean {
  const [, wantedMethod, wantedHost, wantedPath] = /^(?:([A-Z]+) )?(?:https?:\/\/([^/]+))?(\/.*)?$/.exec(where) ?? [];
  if (wantedMethod && wantedMethod !== method) return false;
  if (wantedHost && wantedHost !== host) return false;
  if (!wantedPath) return wantedHost !== undefined;
  return wantedPath.endsWith('*') ? path.startsWith(wantedPath.slice(0, -1)) : path === wantedPath;
}

/** The reply that a fault gives in place of the right one, if it gives any. */
function replyOf(fault: Fault): Reply | TransportFault | null {
  const { transport, redirectTo, refuse, data, status, headers, body } = fault;
  if (transport) return transport;
  if (redirectTo) return { status: 302, headers: { location: playedPath(redirectTo) } };
  if (refuse) {
    const refused = refusal(refuse, data, headers);
    return { ...refused, status: status ?? refused.status };
  }
  if (status === undefined && body === undefined) return null;
  return { status: status ?? 200, ...(headers && { headers }), ...(body !== undefined && { body }) };
}

export function createFaults() {
  let active: { where: string; fault: Fault; left: number }[] = [];

  return {
    /** Switches a fault on; the newest that means a request wins. Returns what switches it off. */
    set(where: string, fault: Fault): () => void {
      const entry = { where, fault, left: fault.times ?? Infinity };
      active = [entry, ...active];
      return () => void (active = active.filter((one) => one !== entry));
    },

    clear(): void {
      active = [];
    },

    /** Lets the newest fault that means this request strike; null when the right answer is due. */
    async strike(request: Target): Promise<Reply | TransportFault | null> {
      const entry = active.find((one) => one.left > 0 && isMeant(one.where, request));
      if (!entry) return null;
      entry.left -= 1;
      if (entry.fault.delayMs) await wait(entry.fault.delayMs);
      return replyOf(entry.fault);
    },
  };
}
