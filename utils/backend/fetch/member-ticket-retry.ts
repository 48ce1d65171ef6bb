import type { HttpReply } from '@/platform/http';
import type { HostOutcome } from '@/utils/backend/connect-reachability';
import type { JsonRecord } from '@/utils/common/check';
import { fireMarker } from '@/utils/fire-marker';
import { classifyFetchFailure, startAttempt } from './attempt';
import type { Call } from './call';
import type { PreferredRoute } from './preferred-route';
import { sendViaApiRoute } from './route-send';
import type { RoutingInputs } from './routing-inputs';
import type { RouteSelection } from './selection';

/** A marker of the member's lane, with what the member's screen knows of the network. */
export function fireMemberRtApiMarker(inputs: RoutingInputs, fields: JsonRecord): void {
  let context: JsonRecord = {};
  try {
    context = inputs.markerContext?.() ?? {};
  } catch {
    // Without its context the marker still tells what happened.
  }
  const { net = 'unknown', fg = 'unknown' } = context;
  fireMarker('vpn579-rt-api', { stage: 'api', ...fields, vpn_up: inputs.tunnelUp ?? 'unknown', net, fg, lat: 0 });
}

export interface FailedRequest {
  url: string;
  origin: string;
  failure: HostOutcome['outcome'];
  startedAt: number;
}

/** Second chances of the requests that keep a member's tunnel alive. */
export class MemberTicketRetry {
  /** How many requests were sent to a dynamic origin. */
  dynamicTried = 0;

  constructor(
    private readonly inputs: RoutingInputs,
    private readonly preferred: PreferredRoute,
    private readonly selection: RouteSelection,
  ) {}

  /** Asks the same address once more and then a dynamic origin. Resolves to null when neither answers. */
  async retryMemberTicketRequest(call: Call, failed: FailedRequest): Promise<HttpReply | null> {
    const mark = (event: string, fields: JsonRecord) =>
      fireMemberRtApiMarker(this.inputs, {
        event,
        first_fail: failed.failure,
        elapsed_ms: Date.now() - failed.startedAt,
        ...fields,
      });
    const aborted = () => call.request.signal?.aborted === true;

    let fail: HostOutcome['outcome'];
    try {
      const reply = await startAttempt(failed.url, call.request, call.timeoutMs).reply;
      mark('builtin_retry', { result: 'ok', status: reply.status });
      return reply;
    } catch (error) {
      if (aborted()) return null;
      fail = classifyFetchFailure(error);
      mark('builtin_retry', { result: 'failed', fail });
    }

    const origin =
      this.preferred.current?.origin ??
      (await this.selection.joinApiRouteSelection(call, [failed.failure, fail], true));
    if (!origin || origin === failed.origin || aborted()) {
      mark('exhausted', { fail });
      return null;
    }
    this.dynamicTried += 1;
    try {
      const url = origin + failed.url.slice(failed.origin.length);
      const reply = await sendViaApiRoute(this.preferred, origin, url, call);
      mark('dynamic', { result: 'ok', host: 'dynamic', status: reply.status });
      return reply;
    } catch (error) {
      mark('dynamic', { result: 'failed', host: 'dynamic', fail: classifyFetchFailure(error) });
      return null;
    }
  }
}
