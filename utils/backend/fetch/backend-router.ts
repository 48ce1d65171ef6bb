import { HttpFailure, type HttpReply } from '@/platform/http';
import { recordBackendFetchOutcomes } from '@/utils/backend/connect-reachability';
import { readNativeRuntimeConfig } from '@/utils/backend/runtime-config';
import { unlessAborted } from '@/utils/common/deadline';
import { AnsweringOrigin } from './answering-origin';
import { abortedRequest, ALL_ORIGINS_FAILED, classifyFetchFailure, startAttempt, wasNeverSent } from './attempt';
import { race, tryInOrder, wins, type BuiltInResult } from './built-in-origins';
import { prepareCall, type BackendRequest, type Call } from './call';
import { fireMemberRtApiMarker, MemberTicketRetry, type FailedRequest } from './member-ticket-retry';
import { isAbsolute, originOf, withLeadingSlash } from './origin';
import { PreferredRoute } from './preferred-route';
import { sendViaApiRoute } from './route-send';
import { RoutingInputs } from './routing-inputs';
import { RouteSelection } from './selection';

/** Takes each request to the backend: over the preferred route, or else over the built-in origins. */
export class BackendRouter {
  readonly inputs = new RoutingInputs();
  readonly preferred = new PreferredRoute();
  private readonly answering = new AnsweringOrigin(this.inputs, this.preferred);
  private readonly selection = new RouteSelection(this.preferred, this.inputs, this.answering);
  readonly ticketRetry = new MemberTicketRetry(this.inputs, this.preferred, this.selection);
  /** How many member-ticket requests went over the preferred route. */
  ticketsOverPreferred = 0;
  /** The last request has reached no built-in origin. */
  private isCutOff = false;

  url(target: string): string {
    if (isAbsolute(target)) return target;
    return (this.preferred.current?.origin ?? readNativeRuntimeConfig().u) + withLeadingSlash(target);
  }

  /** Resolves to the reply of any status; rejects only when there is none. */
  async fetch(target: string, options: BackendRequest = {}): Promise<HttpReply> {
    // Through a tunnel, a connect's reads have second chances of their own. Without a tunnel, the first loss would end it.
    const isReadByConnect = options.memberTicketRetry && isReading(options) && this.inputs.tunnelUp !== true;
    if (!isReadByConnect) return this.send(target, options);
    const read = () => this.send(target, { ...options, raceHosts: true });
    return read().catch((error: unknown) => {
      if (!this.preferred.current || options.signal?.aborted) throw error;
      return read();
    });
  }

  private async send(target: string, options: BackendRequest): Promise<HttpReply> {
    this.selection.abandonStale();
    const absolute = isAbsolute(target);
    const search = absolute || this.preferred.current ? null : this.pendingSearch(options);
    if (search) await unlessStopped(search, options.signal);
    const call = prepareCall(options, this.selection.completedPasses);
    const route = this.preferred.current;
    if (route && (!absolute || originOf(target) === route.origin)) {
      if (call.memberTicketRetry) this.ticketsOverPreferred += 1;
      return sendViaApiRoute(this.preferred, route.origin, this.url(target), call);
    }
    if (absolute) return this.fetchAddress(target, call);
    const path = withLeadingSlash(target);
    const [first, ...others] = options.sendOnce && !options.raceHosts ? this.answering.inOrder() : [];
    if (first) return this.fetchOnce(path, call, first, others);
    return this.fetchBuiltIn(path, call, options.raceHosts ?? isReading(options));
  }

  /** A changed tunnel changes which origins can be reached, so the choice starts anew. */
  setTunnelUp(up: boolean): void {
    const before = this.inputs.tunnelUp;
    this.inputs.tunnelUp = up;
    if (before === null || before === up) return;
    this.isCutOff = false;
    if (!up) this.answering.doubt();
    this.preferred.clearApiRoute('vpn_change');
    this.selection.restart();
  }

  /**
   * The preferred route goes with its origin: what the service withdraws may be a stranger's by now. Another one is
   * sought at once, as the built-in origins had failed before there was a route. The same holds for new origins that
   * come only after they have failed, as on a fresh install.
   */
  setDynamicOrigins(origins: readonly string[]): void {
    const hasNew = origins.some((origin) => !this.inputs.dynamicOrigins.includes(origin));
    this.inputs.dynamicOrigins = origins;
    const { current } = this.preferred;
    if (current ? origins.includes(current.origin) : !this.isCutOff || !hasNew) return;
    this.preferred.clearApiRoute('withdrawn');
    this.selection.replaceRoute();
  }

  /** Drops the preferred route after the backend denied a member; false when there was none. */
  clearForMemberDenied(reason: string): boolean {
    if (!this.preferred.current) return false;
    this.preferred.clearApiRoute(reason);
    this.selection.abandon();
    fireMemberRtApiMarker(this.inputs, { event: 'clear_preferred', reason });
    return true;
  }

  /** What a request without a route waits for; null when it had better set out. */
  private pendingSearch({ sendOnce }: BackendRequest): Promise<unknown> | null {
    return this.selection.replacement() ?? (sendOnce ? this.answering.pendingSearch() : null);
  }

  private async fetchAddress(url: string, call: Call): Promise<HttpReply> {
    const startedAt = Date.now();
    try {
      return await startAttempt(url, call.request, call.timeoutMs).reply;
    } catch (error) {
      const origin = originOf(url);
      if (call.request.signal?.aborted || !origin || !readNativeRuntimeConfig().f.includes(origin)) throw error;
      return this.recover(call, { url, origin, startedAt }, error);
    }
  }

  private async fetchOnce(path: string, call: Call, origin: string, others: readonly string[]): Promise<HttpReply> {
    const url = origin + path;
    const startedAt = Date.now();
    try {
      const reply = await startAttempt(url, call.request, call.timeoutMs).reply;
      this.isCutOff = false;
      if (wins(reply)) this.answering.answered(origin);
      return reply;
    } catch (error) {
      if (call.request.signal?.aborted) throw error;
      const [next, ...rest] = others;
      if (wasNeverSent(error)) {
        this.answering.missed(origin);
        if (next) return this.fetchOnce(path, call, next, rest);
      } else {
        this.answering.swallowed(origin);
      }
      return this.recover(call, { url, origin, startedAt }, error);
    }
  }

  /**
   * Looks for a dynamic origin: for the failed request when nothing of it was sent, else for those to come. One that
   * may have arrived is lost, unless a tunnel lives on it.
   */
  private async recover(call: Call, failed: Omit<FailedRequest, 'failure'>, error: unknown): Promise<HttpReply> {
    this.isCutOff = true;
    const failure = classifyFetchFailure(error);
    const retriesTicket = call.memberTicketRetry && this.inputs.tunnelUp === true;
    if (!retriesTicket && wasNeverSent(error)) {
      const reply = await this.tryDynamicLastResort(failed.url.slice(failed.origin.length), call, [failure], true);
      if (!reply) throw error;
      return reply;
    }
    if (this.selection.completedPasses === call.passesAtStart) {
      void this.inputs.reportExhausted();
      void this.answering.follow(this.selection.joinApiRouteSelection(call, [failure], true));
    }
    if (!retriesTicket) throw error;
    const reply = await this.ticketRetry.retryMemberTicketRequest(call, { ...failed, failure });
    if (!reply) throw error;
    return reply;
  }

  private async askBuiltIn(path: string, call: Call, raced: boolean): Promise<BuiltInResult> {
    const send = raced ? race : tryInOrder;
    const tried = await send(readNativeRuntimeConfig().f, path, call);
    if (tried.winner) this.answering.answered(tried.winner);
    return tried;
  }

  private async fetchBuiltIn(path: string, call: Call, raced: boolean): Promise<HttpReply> {
    const asking = this.askBuiltIn(path, call, raced);
    const tried = await (raced ? this.answering.follow(asking) : asking);
    if (tried.reply || tried.exhausted) this.isCutOff = tried.exhausted;
    recordBackendFetchOutcomes(tried.outcomes, tried.exhausted);
    const fails = tried.outcomes.map(({ outcome }) => outcome);
    const reply = tried.reply ?? (tried.exhausted ? await this.tryDynamicLastResort(path, call, fails) : null);
    if (reply) return reply;
    if (tried.error) throw tried.error;
    throw call.request.signal?.aborted ? abortedRequest() : new HttpFailure('network', ALL_ORIGINS_FAILED);
  }

  /** Sends over a dynamic origin once no built-in one can be reached; null when there is none either. */
  private async tryDynamicLastResort(
    path: string,
    call: Call,
    fails: readonly string[],
    viaAbsolute = false,
  ): Promise<HttpReply | null> {
    const aborted = () => call.request.signal?.aborted === true;
    if (aborted()) return null;
    void this.inputs.reportExhausted();
    const origin = this.preferred.current?.origin ?? (await this.selectOnce(call, fails, viaAbsolute));
    return origin && !aborted() ? sendViaApiRoute(this.preferred, origin, origin + path, call) : null;
  }

  /** A selection that ended while the request ran has found nothing for it, so no other is started. */
  private async selectOnce(call: Call, fails: readonly string[], viaAbsolute: boolean): Promise<string | null> {
    if (this.selection.completedPasses !== call.passesAtStart) return null;
    return unlessStopped(this.selection.joinApiRouteSelection(call, fails, viaAbsolute), call.request.signal);
  }
}

function isReading({ method = 'GET' }: BackendRequest): boolean {
  return ['GET', 'HEAD'].includes(method.toUpperCase());
}

function unlessStopped<T>(search: Promise<T>, caller: AbortSignal | undefined): Promise<T | null> {
  return caller ? unlessAborted(search, caller) : search;
}
