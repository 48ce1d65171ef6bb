import { CONNECT_TICKET_PREFIX } from '@/settings/ticket';

/** The trimmed token of a connect ticket. One of another kind would load, and then fail in the engine without a word. */
export function assertSk6ProfileToken(token: string | null | undefined): string {
  const text = token?.trim();
  if (!text?.startsWith(CONNECT_TICKET_PREFIX)) throw new Error('missing connect-ticket profile session');
  return text;
}
