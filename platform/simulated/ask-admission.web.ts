import { playedAddress } from '../service-address.web';
import { ADMISSION_HOST } from './ticket';

/** Asks past the app's own HTTP layer: the question is a node's, not the app's. */
export async function askAdmission(ticketId: string): Promise<boolean | null> {
  try {
    const reply = await fetch(playedAddress(`https://${ADMISSION_HOST}/${ticketId}`), { cache: 'no-store' });
    const answer: unknown = await reply.json();
    return typeof answer === 'boolean' ? answer : null;
  } catch {
    return null;
  }
}
