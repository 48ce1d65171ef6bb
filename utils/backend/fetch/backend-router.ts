import { HttpFailure, type HttpReply } from '@/platform/http';
import { recordBackendFetchOutcomes } from '@/utils/backend/connect-reachability';
import { isBoEnvelope } from '@/utils/backend/envelope';
import { readNativeRuntimeConfig } from '@/utils/backend/runtime-config';
import { unlessAborted } from '@/utils/common/deadline';
import { AnsweringOrigin } from './answering-origin';
import { abortedRequest, ALL_ORIGINS_FAILED, classifyFetchFailure, startAttempt, wasNeverSent } from './attempt';
import { isGood, lessonOf, race, tryInOrder, type Answer, type Lesson } from './built-in-origins';
import { isReading, prepareCall, type BackendRequest, type Call } from './call';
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
  /** What a request has met before the last change says nothing of the way that the next one goes. */
  private tunnelChanges = 0;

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
    const call = prepareCall(options, this.selection.completedPasses, this.tunnelChanges);
    const route = this.preferred.current;
    if (route && (!absolute || originOf(target) === route.origin)) {
      if (call.memberTicketRetry) this.ticketsOverPreferred += 1;
      return sendViaApiRoute(this.preferred, route.origin, this.url(target), call);
    }
    if (absolute) return this.fetchAddress(target, call);
    const path = withLeadingSlash(target);
    if (options.sendOnce && !options.raceHosts) return this.fetchOnce(path, call);
    return this.fetchBuiltIn(path, call, options.raceHosts ?? isReading(options));
  }

  /** A changed tunnel changes which origins can be reached, so the choice starts anew. */
  setTunnelUp(up: boolean): void {
    const before = this.inputs.tunnelUp;
    this.inputs.tunnelUp = up;
    if (before === null || before === up) return;
    this.tunnelChanges += 1;
    this.answering.tunnelChanged(up);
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
    if (current ? origins.includes(current.origin) : !this.answering.isCutOff || !hasNew) return;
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

  private async fetchOnce(path: string, call: Call): Promise<HttpReply> {
    let refusal: Answer | null = null;
    let unsent: { request: Omit<FailedRequest, 'failure'>; error: unknown } | null = null;
    for (const origin of this.answering.inOrder()) {
      const request = { url: origin + path, origin, startedAt: Date.now() };
      try {
        const reply = await startAttempt(request.url, call.request, call.timeoutMs).reply;
        const answer = { origin, reply };
        if (call.authed || !(await isStrangers401(reply))) return this.handOn(answer, call);
        refusal = answer;
        this.learn(call, 'missed', origin);
      } catch (error) {
        if (call.request.signal?.aborted) throw error;
        this.learn(call, lessonOf(error), origin);
        if (!wasNeverSent(error)) return this.recover(call, request, error);
        unsent = { request, error };
      }
    }
    // A stranger's word holds only when all origins give it.
    if (unsent) return this.recover(call, unsent.request, unsent.error);
    return refusal ? this.handOn(refusal, call) : this.fetchBuiltIn(path, call, false);
  }

  private learn({ tunnelChanges }: Call, lesson: Lesson, origin: string): void {
    if (tunnelChanges === this.tunnelChanges) this.answering[lesson](origin);
  }

  private handOn(answer: Answer, call: Call): HttpReply {
    if (isGood(answer.reply)) this.learn(call, 'answered', answer.origin);
    void this.followBody(answer, call);
    return answer.reply;
  }

  /** The caller has the answer already. Only its body tells whether the next request had better go elsewhere. */
  private async followBody({ origin, reply }: Answer, call: Call): Promise<void> {
    try {
      const text = await reply.text();
      if (isGood(reply) || isBoEnvelope(text)) {
        this.answering.isCutOff = false;
        return;
      }
      this.learn(call, 'missed', origin);
    } catch {
      if (call.request.signal?.aborted) return;
      this.learn(call, 'swallowed', origin);
      return this.selection.seekBetter({ brokenOff: origin });
    }
    this.selection.seekBetter({ status: reply.status });
  }

  /**
   * Looks for a dynamic origin: for the failed request when nothing of it was sent, else for those to come. One that
   * may have arrived is lost, unless a tunnel lives on it.
   */
  private async recover(call: Call, failed: Omit<FailedRequest, 'failure'>, error: unknown): Promise<HttpReply> {
    this.answering.isCutOff = true;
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

  private async fetchBuiltIn(path: string, call: Call, raced: boolean): Promise<HttpReply> {
    const learn = (lesson: Lesson, origin: string) => this.learn(call, lesson, origin);
    const tried = raced
      ? await this.answering.follow(race(readNativeRuntimeConfig().f, path, call, learn))
      : await tryInOrder(this.answering.inOrder(), path, call, learn);
    recordBackendFetchOutcomes(tried.outcomes, tried.exhausted);
    const { answer } = tried;
    if (answer && raced && isGood(answer.reply)) {
      this.answering.isCutOff = false;
      return answer.reply;
    }
    if (answer) return this.handOn(answer, call);
    if (tried.brokenOff) this.selection.seekBetter({ brokenOff: tried.brokenOff });
    if (tried.exhausted) {
      this.answering.isCutOff = true;
      const fails = tried.outcomes.map(({ outcome }) => outcome);
      const reply = await this.tryDynamicLastResort(path, call, fails);
      if (reply) return reply;
    }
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

/** A login page or a firewall, and not the service's own refusal. What cannot be read may be either. */
async function isStrangers401(reply: HttpReply): Promise<boolean> {
  if (reply.status !== 401) return false;
  const text = await reply.text().catch(() => null);
  return text !== null && !isBoEnvelope(text);
}

function unlessStopped<T>(search: Promise<T>, caller: AbortSignal | undefined): Promise<T | null> {
  return caller ? unlessAborted(search, caller) : search;
}
