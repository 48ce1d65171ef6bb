import { readNativeRuntimeConfig } from '@/utils/backend/runtime-config';
import { isWithin } from '@/utils/common/clock';
import { within } from '@/utils/common/deadline';
import { fireMarker } from '@/utils/fire-marker';
import type { AnsweringOrigin } from './answering-origin';
import { BACKEND_FETCH_TIMEOUT_MS, ROUTE_PROBE_TIMEOUT_FLOOR_MS, type Call } from './call';
import { hostnameOf } from './origin';
import type { PreferredRoute } from './preferred-route';
import { probeApiOrigins } from './probe';
import type { RoutingInputs } from './routing-inputs';

const DYNAMIC_HYDRATION_WAIT_MS = 3_000;
const ROUTE_SELECTION_STALE_MS = 65_000;
/** So long a search waits for the built-in origins without a tunnel: a filter may swallow what they are sent. */
const UNTUNNELLED_WAIT_MS = 2_000;
/** After a bad answer they have longer: otherwise slow lines would move to a published origin for hours. */
const DOUBT_WAIT_MS = 2_800;
/** A stranger or a filter answers badly each time, and the last search may have failed for a passing reason. */
const DOUBT_SPACING_MS = 2 * 60_000;
/** A service that is down has too much to do already: searches that come sooner keep it there. */
const OUTAGE_SPACING_MS = 30 * 60_000;

interface Cause {
  trigger: 'builtin_failed' | 'vpn_change' | 'origins_changed' | 'builtin_doubted';
  /** How the built-in origins failed, when that started the selection. */
  builtinFail: readonly string[] | null;
  authed: boolean | null;
  viaAbsolute: boolean;
  /** Whose body has just broken off. The small one of a probe proves nothing then. */
  brokenOff?: string;
}

const NO_FAILED_REQUEST = { builtinFail: null, authed: null, viaAbsolute: false };

interface Running {
  readonly generation: number;
  readonly trigger: Cause['trigger'];
  readonly startedAt: number;
  /** Resolves to the chosen origin or null; never rejects. */
  readonly choice: Promise<string | null>;
}

/** Finds a dynamic origin that works and makes it the preferred one. One selection runs at a time. */
export class RouteSelection {
  /** How many selections have probed to the end, but for doubts; a request that saw one end starts no other. */
  completedPasses = 0;
  private generation = 0;
  private running: Running | null = null;
  private doubtedAt = -Infinity;

  constructor(
    private readonly preferred: PreferredRoute,
    private readonly inputs: RoutingInputs,
    private readonly answering: AnsweringOrigin,
  ) {}

  /** Finds a way round built-in origins that failed, together with whoever is looking already. A mere doubt gives way. */
  joinApiRouteSelection(call: Call, builtinFail: readonly string[], viaAbsolute = false): Promise<string | null> {
    this.abandonStale();
    const cause: Cause = { trigger: 'builtin_failed', builtinFail, authed: call.authed, viaAbsolute };
    if (this.running && this.running.trigger !== 'builtin_doubted') return this.running.choice;
    return this.startApiRouteSelection(cause, call.probeTimeoutMs);
  }

  /** Looks again after the tunnel has changed; the built-in origins come first then. */
  restart(): void {
    const cause: Cause = { trigger: 'vpn_change', ...NO_FAILED_REQUEST };
    void this.answering.follow(this.startApiRouteSelection(cause, BACKEND_FETCH_TIMEOUT_MS));
  }

  /** Looks for a better origin after a bad answer of a built-in one; these come first all the same. */
  seekBetter({ status = 0, brokenOff }: { status?: number; brokenOff?: string }): void {
    const spacingMs = status === 429 || status >= 500 ? OUTAGE_SPACING_MS : DOUBT_SPACING_MS;
    if (this.running || this.preferred.current || isWithin(spacingMs, this.doubtedAt)) return;
    this.doubtedAt = Date.now();
    const cause: Cause = { trigger: 'builtin_doubted', ...NO_FAILED_REQUEST, brokenOff };
    void this.answering.follow(this.startApiRouteSelection(cause, BACKEND_FETCH_TIMEOUT_MS));
  }

  /** Looks for a route once the published origins have changed. */
  replaceRoute(): void {
    const cause: Cause = { trigger: 'origins_changed', ...NO_FAILED_REQUEST };
    void this.startApiRouteSelection(cause, ROUTE_PROBE_TIMEOUT_FLOOR_MS);
  }

  /** That search, while it lasts. */
  replacement(): Promise<string | null> | null {
    return this.running?.trigger === 'origins_changed' ? this.running.choice : null;
  }

  private startApiRouteSelection(cause: Cause, probeTimeoutMs: number): Promise<string | null> {
    const generation = ++this.generation;
    const choice = this.select(generation, cause, probeTimeoutMs)
      .catch(() => null) // A selection that broke has found nothing.
      .finally(() => {
        if (this.running?.generation === generation) this.running = null;
      });
    this.running = { generation, trigger: cause.trigger, startedAt: Date.now(), choice };
    return choice;
  }

  abandonStale(): void {
    if (this.running && Date.now() - this.running.startedAt > ROUTE_SELECTION_STALE_MS) this.abandon();
  }

  /** The running selection goes on to its end, but changes nothing any more. */
  abandon(): void {
    this.generation += 1;
    this.running = null;
  }

  private async select(generation: number, cause: Cause, probeTimeoutMs: number): Promise<string | null> {
    const vpnUp = this.inputs.tunnelUp ?? 'unknown';
    if (this.inputs.hydration) await within(this.inputs.hydration, DYNAMIC_HYDRATION_WAIT_MS, null);
    const builtIn = readNativeRuntimeConfig().f;
    const published = this.inputs.dynamicOrigins;
    const pool = this.candidates(builtIn);
    const isDoubt = cause.trigger === 'builtin_doubted';
    const priority = isDoubt || cause.trigger === 'vpn_change' ? builtIn : [];
    const priorityWaitMs = vpnUp === true ? probeTimeoutMs : isDoubt ? DOUBT_WAIT_MS : UNTUNNELLED_WAIT_MS;
    const probe =
      pool.length > 0 || isDoubt
        ? await probeApiOrigins([...priority, ...pool], probeTimeoutMs, priority, priorityWaitMs)
        : { winner: null, results: [], probePathInvalid: false };
    // Whoever has waited for this selection goes on with what took its place.
    if (generation !== this.generation) return this.preferred.current?.origin ?? this.replacement();
    if (pool.length > 0 && !probe.probePathInvalid && !isDoubt) this.completedPasses += 1;

    const winner = probe.winner;
    const builtInWon = winner !== null && builtIn.includes(winner.origin);
    // The list may have changed while the origins were asked.
    const chosen = winner && this.inputs.dynamicOrigins.includes(winner.origin) && !builtInWon ? winner.origin : null;
    if (chosen) this.preferred.choose(chosen);
    const { brokenOff, ...told } = cause;
    if (builtInWon && winner.origin !== brokenOff) {
      this.answering.answered(winner.origin);
      this.answering.isCutOff = false;
    }
    if (isDoubt && !chosen && !builtInWon) {
      this.answering.isCutOff = true;
      // What was published meanwhile has not been asked.
      if (this.inputs.dynamicOrigins.some((origin) => !published.includes(origin))) this.replaceRoute();
    }
    fireMarker('vpn331-api-route', {
      event: 'selected',
      ...told,
      candidates: probe.results,
      host: builtInWon ? 'builtin' : winner && hostnameOf(winner.origin),
      rttMs: winner?.rttMs ?? null,
      vpnUp,
      gen: generation,
      probePathInvalid: probe.probePathInvalid,
      poolEmpty: pool.length === 0,
    });
    return chosen ?? (isDoubt ? this.replacement() : null);
  }

  /** The dynamic origins out of quarantine; all of them when none is. */
  private candidates(builtIn: readonly string[]): readonly string[] {
    const all = this.inputs.dynamicOrigins.filter((origin) => !builtIn.includes(origin));
    const healthy = all.filter((origin) => !this.preferred.isQuarantined(origin));
    return healthy.length > 0 ? healthy : all;
  }
}
