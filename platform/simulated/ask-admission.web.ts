import { LOCAL_SERVICE_PORT } from '@/settings/development';
import { ADMISSION_HOST } from './ticket';

/** Asks past the app's own HTTP layer: the question is a node's, not the app's. */
export async function askAdmission(ticketId: string): Promise<boolean | null> {
  const { veltraneServiceOrigin: chosen } = globalThis as { veltraneServiceOrigin?: unknown };
  const origin = typeof chosen === 'string' ? chosen : `http://127.0.0.1:${LOCAL_SERVICE_PORT}`;
  try {
    const reply = await fetch(`${origin}/@host/${ADMISSION_HOST}/${ticketId}`, { cache: 'no-store' });
    const answer: unknown = await reply.json();
    return typeof answer === 'boolean' ? answer : null;
  } catch {
    return null;
  }
}
