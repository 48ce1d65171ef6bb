import { CONNECT_TICKET_PREFIX } from '@/settings/ticket';
import { asRecord, asTrimmedText } from '@/utils/common/check';

/** What lets the engine use one node for a while. */
export interface ConnectTicket {
  /** Since the epoch, in seconds or in milliseconds: read it with `ticketExpiryMs`. */
  expiresAt: number;
  ttlSeconds: number;
  profileSession: { token: string; expired: number };
  /** What the user's plan allows; null when the backend does not say. */
  allowedProtocols: string[] | null;
}

export function ticketExpiryMs(expiresAt: number): number {
  return expiresAt > 1e12 ? expiresAt : expiresAt * 1000;
}

function isConnectTicketProfileToken(token: string): boolean {
  return token.trim().startsWith(CONNECT_TICKET_PREFIX);
}

function readProtocols(list: unknown): string[] | null {
  if (!Array.isArray(list)) return null;
  return list.flatMap((name: unknown) => (typeof name === 'string' && name !== '' ? [name.trim()] : []));
}

/** Throws when the reply's data holds no usable ticket. */
export function readConnectTicket(data: unknown): ConnectTicket {
  if (!data) throw new Error('connect ticket 簽出失敗');
  const reply = asRecord(data) ?? {};
  const session = asRecord(reply['profileSession']) ?? {};
  const token = asTrimmedText(session['token']) ?? '';
  const expired = Number(session['expired']);
  const expiresAt = Number(reply['expiresAt']);
  const ttlSeconds = Number(reply['ttlSeconds']);
  if (!isConnectTicketProfileToken(token) || ![expired, expiresAt, ttlSeconds].every(Number.isFinite)) {
    throw new Error('後台未簽出 VPN profile session');
  }
  const allowedProtocols = readProtocols(reply['allowedProtocols']);
  return { expiresAt, ttlSeconds, profileSession: { token, expired }, allowedProtocols };
}
