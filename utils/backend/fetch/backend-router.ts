import { HttpFailure, type HttpReply } from '@/platform/http';
import { recordBackendFetchOutcomes } from '@/utils/backend/connect-reachability';
import { readNativeRuntimeConfig } from '@/utils/backend/runtime-config';
import { abortedRequest, ALL_ORIGINS_FAILED, classifyFetchFailure, startAttempt } from './attempt';
import { race, tryInOrder } from './built-in-origins';
import { prepareCall, type BackendRequest, type Call } from './call';
import { fireMemberRtApiMarker, MemberTicketRetry } from './member-ticket-retry';
import { isAbsolute, originOf, withLeadingSlash } from './origin';
import { PreferredRoute } from './preferred-route';
import { sendViaApiRoute } from './route-send';
import { RoutingInputs } from './routing-inputs';
import { RouteSelection } from './selection';

/** Takes each request to the backend: over the preferred route, or else over the built-in origins. */
export class BackendRouter {
  readonly inputs = new RoutingInputs();
  readonly preferred = new PreferredRoute();
  private readonly selection = new RouteSelection(this.preferred, this.inputs);
  readonly ticketRetry = new MemberTicketRetry(this.inputs, this.preferred, this.selection);
  /** How many member-ticket requests went over the preferred route. */
  ticketsOverPreferred = 0;

  url(target: string): string {
    if (isAbsolute(target)) return target;
    return (this.preferred.current?.origin ?? readNativeRuntimeConfig().u) + withLeadingSlash(target);
  }

  /** Resolves to the reply of any status; rejects only when there is none. */
  async fetch(target: string, options: BackendRequest = {}): Promise<HttpReply> {
    const call = prepareCall(options, this.selection.completedPasses);
    this.selection.abandonStale();
    const absolute = isAbsolute(target);
    const route = this.preferred.current;
    if (route && (!absolute || originOf(target) === route.origin)) {
      if (options.memberTicketRetry) this.ticketsOverPreferred += 1;
      return sendViaApiRoute(this.preferred, route.origin, this.url(target), call);
    }
    if (absolute) return this.fetchAddress(target, call, options.memberTicketRetry === true);
    const method = options.method?.toUpperCase() ?? 'GET';
    const raced = options.raceHosts ?? (method === 'GET' || method === 'HEAD');
    return this.fetchBuiltIn(withLeadingSlash(target), call, raced);
  }

  /** A changed tunnel changes which origins can be reached, so the choice starts anew. */
  setTunnelUp(up: boolean): void {
    const before = this.inputs.tunnelUp;
    this.inputs.tunnelUp = up;
    if (before === null || before === up) return;
    this.preferred.clearApiRoute('vpn_change');
    this.selection.restart();
  }

  /** Drops the preferred route after the backend denied a member; false when there was none. */
  clearForMemberDenied(reason: string): boolean {
    if (!this.preferred.current) return false;
    this.preferred.clearApiRoute(reason);
    this.selection.abandon();
    fireMemberRtApiMarker(this.inputs, { event: 'clear_preferred', reason });
    return true;
  }

  private async fetchAddress(url: string, call: Call, memberTicket: boolean): Promise<HttpReply> {
    const startedAt = Date.now();
    try {
      return await startAttempt(url, call.request, call.timeoutMs).reply;
    } catch (error) {
      const origin = originOf(url);
      if (call.request.signal?.aborted || !origin || !readNativeRuntimeConfig().f.includes(origin)) throw error;
      const failure = classifyFetchFailure(error);
      if (this.selection.completedPasses === call.passesAtStart) {
        void this.inputs.reportExhausted();
        void this.selection.joinApiRouteSelection(call, [failure], true);
      }
      if (!memberTicket || this.inputs.tunnelUp !== true) throw error;
      const reply = await this.ticketRetry.retryMemberTicketRequest(call, { url, origin, failure, startedAt });
      if (!reply) throw error;
      return reply;
    }
  }

  private async fetchBuiltIn(path: string, call: Call, raced: boolean): Promise<HttpReply> {
    const send = raced ? race : tryInOrder;
    const tried = await send(readNativeRuntimeConfig().f, path, call.request, call.timeoutMs);
    recordBackendFetchOutcomes(tried.outcomes, tried.exhausted);
    const fails = tried.outcomes.map(({ outcome }) => outcome);
    const reply = tried.reply ?? (tried.exhausted ? await this.tryDynamicLastResort(path, call, fails) : null);
    if (reply) return reply;
    if (tried.error) throw tried.error;
    throw call.request.signal?.aborted ? abortedRequest() : new HttpFailure('network', ALL_ORIGINS_FAILED);
  }

  /** Sends over a dynamic origin once no built-in one can be reached; null when there is none either. */
  private async tryDynamicLastResort(path: string, call: Call, fails: readonly string[]): Promise<HttpReply | null> {
    const aborted = () => call.request.signal?.aborted === true;
    if (aborted()) return null;
    void this.inputs.reportExhausted();
    const origin = this.preferred.current?.origin ?? (await this.selectOnce(call, fails));
    return origin && !aborted() ? sendViaApiRoute(this.preferred, origin, origin + path, call) : null;
  }

  /** A selection that ended while the request ran has found nothing for it, so no other is started. */
  private async selectOnce(call: Call, fails: readonly string[]): Promise<string | null> {
    if (this.selection.completedPasses !== call.passesAtStart) return null;
    return this.selection.joinApiRouteSelection(call, fails);
  }
}
