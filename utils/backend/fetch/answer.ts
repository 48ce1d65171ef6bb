import { HttpFailure, type HttpReply } from '@/platform/http';
import { isBoEnvelope } from '@/utils/backend/envelope';

/** Why a request over a route brought no reply. */
export function routeFailure(error: unknown): 'timeout' | 'redirect' | 'network' {
  const kind = error instanceof HttpFailure ? error.kind : 'network';
  return kind === 'timeout' || kind === 'redirect' ? kind : 'network';
}

/** Why a reply over a route is no answer of the backend, or null when it is one. Its status does not matter. */
export async function answerFault(reply: HttpReply): Promise<string | null> {
  let text: string;
  try {
    text = await reply.text();
  } catch (error) {
    return routeFailure(error) === 'timeout' ? 'timeout' : 'unreadable';
  }
  if (isBoEnvelope(text)) return null;
  return reply.ok ? 'malformed' : `http_${reply.status}`;
}
