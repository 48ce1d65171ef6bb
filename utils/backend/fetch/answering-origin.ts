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
    // A blocked origin answers through the tunnel too, and would be the wrong one as soon as that closes.
    if (this.isKnown && this.inputs.tunnelUp) return;
    this.first = origin;
    this.isKnown = true;
  }

  /** The origin could not be reached. It keeps its place, as asking it costs a request nothing. */
  missed(origin: string): void {
    if (origin === this.first) this.doubt();
  }

  /** A request was lost on the origin, so the next one begins behind it, unless another has answered meanwhile. */
  swallowed(origin: string): void {
    if (this.isKnown && origin !== this.first) return;
    const all = readNativeRuntimeConfig().f;
    this.first = all[all.indexOf(origin) + 1] ?? null;
    this.doubt();
  }

  doubt(): void {
    this.isKnown = false;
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
