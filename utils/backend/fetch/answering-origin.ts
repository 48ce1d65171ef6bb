import { readNativeRuntimeConfig } from '@/utils/backend/runtime-config';
import { within } from '@/utils/common/deadline';
import type { PreferredRoute } from './preferred-route';
import type { RoutingInputs } from './routing-inputs';

/** Shorter than the time of a disconnect notice, so that one is still sent. */
const SEARCH_WAIT_MS = 3_000;

/** The built-in origin that last answered. A request that may be sent only once has to find it at its first try. */
export class AnsweringOrigin {
  private first: string | null = null;
  /** False while `first` is a guess: at the start, after a failure, and once the tunnel is gone. */
  private isKnown = false;
  /** What `first` was when the tunnel came up. */
  private beforeTunnel: string | null = null;
  /** A request was lost on this origin, and none has answered since. */
  private lost: string | null = null;
  /** A request or a search has failed on the built-in origins, and the service has not answered there since. */
  isCutOff = false;
  private readonly searches = new Set<Promise<unknown>>();

  constructor(
    private readonly inputs: RoutingInputs,
    private readonly preferred: PreferredRoute,
  ) {}

  /** All built-in origins, from the likeliest on. */
  inOrder(): string[] {
    const all = readNativeRuntimeConfig().f;
    const at = Math.max(0, all.indexOf(this.first ?? ''));
    return [...all.slice(at), ...all.slice(0, at)];
  }

  answered(origin: string): void {
    this.lost = null;
    // A blocked origin answers through the tunnel too, and a notice of its end leaves before anybody tells of that.
    if (this.isKnown && this.inputs.tunnelUp) return;
    this.first = origin;
    this.isKnown = true;
  }

  /** The origin has begun to answer, but may break off yet. */
  guessed(origin: string): void {
    if (!this.isKnown && origin !== this.lost) this.first = origin;
  }

  /**
   * The origin could not be reached, has given a stranger's page or was too slow for a raced body. It keeps its place
   * until another one has answered: only one route of the service or the line may be bad, while the next origin is blocked.
   */
  missed(origin: string): void {
    if (origin === this.first) this.isKnown = false;
  }

  /** A request was lost on the origin, so the next one begins behind it, unless another has answered meanwhile. */
  swallowed(origin: string): void {
    this.lost = origin;
    if (this.isKnown && origin !== this.first) return;
    const all = readNativeRuntimeConfig().f;
    this.first = all[all.indexOf(origin) + 1] ?? null;
    this.isKnown = false;
  }

  /** What has answered through the tunnel only may be blocked without it. */
  tunnelChanged(up: boolean): void {
    this.lost = null;
    this.isCutOff = false;
    if (up) {
      this.beforeTunnel = this.first;
    } else {
      this.first = this.beforeTunnel;
      this.isKnown = false;
    }
  }

  /** Takes note of work that asks several origins at once, and that tells of its winner before it ends. */
  async follow<T>(search: Promise<T>): Promise<T> {
    this.searches.add(search);
    try {
      return await search;
    } finally {
      this.searches.delete(search);
    }
  }

  /** What to wait for in place of a guess; null when there is no need or nobody is looking. */
  pendingSearch(): Promise<unknown> | null {
    if (this.isKnown || this.searches.size === 0 || this.inOrder().length < 2) return null;
    const untilFound = async () => {
      while (!this.isKnown && !this.preferred.current && this.searches.size > 0) await Promise.race(this.searches);
    };
    return within(untilFound(), SEARCH_WAIT_MS, null);
  }
}
