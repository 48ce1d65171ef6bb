import { CONNECT_TICKET_PREFIX } from '@/settings/ticket';

/** Where the played nodes ask the local service whether a ticket still lets its bearer through. */
export const ADMISSION_HOST = 'admission.veltrane.test';

/** What a token of the local service says openly. Its secret is not part of it. */
export interface TicketStub {
  id: string;
  expiresAt: number;
}

const TOKEN = new RegExp(`^${CONNECT_TICKET_PREFIX}(\\w+)\\.(\\d+)\\.`);

export const writeToken = ({ id, expiresAt }: TicketStub, secret: string) =>
  `${CONNECT_TICKET_PREFIX}${id}.${expiresAt}.${secret}`;

/** Null for a token that a test made up: such a one never ends. */
export function readToken(token: unknown): TicketStub | null {
  const [, id, expiresAt] = (typeof token === 'string' && TOKEN.exec(token)) || [];
  return id ? { id, expiresAt: Number(expiresAt) } : null;
}
