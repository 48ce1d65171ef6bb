import { HttpFailure, type HttpReply } from '@/platform/http';
import { recordBackendFetchOutcomes } from '@/utils/backend/connect-reachability';
import { answerFault, routeFailure } from './answer';
import { abortedRequest, ALL_ORIGINS_FAILED, classifyFetchFailure, startAttempt, timeOutcome } from './attempt';
import type { Call } from './call';
import type { PreferredRoute } from './preferred-route';

/** A route answered, but not with the backend's own envelope. */
export class RouteAnswerError extends HttpFailure {
  constructor(
    readonly httpStatus: number,
    readonly timedOut: boolean,
  ) {
    super(timedOut ? 'timeout' : 'network', ALL_ORIGINS_FAILED);
  }
}

/**
 * Sends a request over one dynamic origin. Such an origin may be a stranger by now, so
 * only the backend's envelope counts as an answer; anything else is a strike against it.
 */
export async function sendViaApiRoute(
  preferred: PreferredRoute,
  origin: string,
  url: string,
  { request, timeoutMs, conditional }: Call,
): Promise<HttpReply> {
  const route = preferred.current?.origin === origin ? preferred.current : null;
  const outcomeNow = timeOutcome(-1);
  let reply: HttpReply;
  try {
    reply = await startAttempt(url, request, timeoutMs).reply;
  } catch (error) {
    if (!request.signal?.aborted) {
      preferred.recordApiRouteStrike(route, routeFailure(error));
      recordBackendFetchOutcomes([outcomeNow(classifyFetchFailure(error))], true);
    }
    throw error;
  }
  const fault = conditional && reply.status === 304 ? null : await answerFault(reply);
  if (fault === null) {
    if (route) route.served += 1;
    recordBackendFetchOutcomes([outcomeNow('ok')], false);
    return reply;
  }
  if (request.signal?.aborted) throw abortedRequest();
  const timedOut = fault === 'timeout';
  preferred.recordApiRouteStrike(route, fault);
  recordBackendFetchOutcomes([outcomeNow(timedOut ? 'timeout' : 'error')], true);
  throw new RouteAnswerError(reply.status, timedOut);
}
