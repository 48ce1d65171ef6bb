import { keyValue } from '@/platform/key-value';
import { CONNECTION_REF_PREFIX } from '@/settings/ticket';
import { asRecord, parseJson } from '@/utils/common/check';

export const LAST_TICKET_KEY = 'vpn635:lastTicket:v1';

/** What the service needs to hear when the connection of the last ticket has ended. */
export interface LastTicket {
  nodeId: number;
  /** Origin of the ticket endpoint when that was an absolute address. */
  base?: string;
  /** The service's reference of the connection. */
  ref?: string;
}

export function isConnectionRef(value: unknown): value is string {
  if (typeof value !== 'string' || !value.startsWith(CONNECTION_REF_PREFIX)) return false;
  return /^[\w-]{32}$/.test(value.slice(CONNECTION_REF_PREFIX.length));
}

export function originOf(endpoint: string | null | undefined): string | undefined {
  return /^https?:\/\/[^/?#]+/i.exec(endpoint ?? '')?.[0];
}

/** The record that an earlier run of the app left; null when there is none of use. */
export async function readLastTicket(): Promise<LastTicket | null> {
  const text = await keyValue.get(LAST_TICKET_KEY).catch(() => null);
  const { nodeId, base, ref } = asRecord(parseJson(text ?? '')) ?? {};
  if (typeof nodeId !== 'number' || !Number.isSafeInteger(nodeId)) return null;
  return { nodeId, ...(typeof base === 'string' && { base }), ...(isConnectionRef(ref) && { ref }) };
}

/** The record in memory holds in any case; the stored one only serves the app's next run. */
export function storeLastTicket(ticket: LastTicket | null): void {
  const write = ticket ? keyValue.set(LAST_TICKET_KEY, JSON.stringify(ticket)) : keyValue.remove(LAST_TICKET_KEY);
  write.catch(() => undefined);
}
