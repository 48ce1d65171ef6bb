import { isWithin } from '@/utils/common/clock';

const DEFAULT_INTERVAL_MS = 30_000;

/** Lets a repeated value through only now and then, and a changed one at once. */
export class StatusDedup<T> {
  private last: { text: string; at: number } | null = null;

  constructor(
    private readonly maxIntervalMs = DEFAULT_INTERVAL_MS,
    private readonly serializer: (value: T) => string = (value) => String(JSON.stringify(value)),
  ) {}

  shouldEmit(value: T, now = Date.now()): boolean {
    const text = this.serializer(value);
    if (this.last?.text === text && isWithin(this.maxIntervalMs, this.last.at, now)) return false;
    this.last = { text, at: now };
    return true;
  }

  reset(): void {
    this.last = null;
  }
}

/** One emit a key and interval. */
export class LogThrottle {
  private readonly emittedAt = new Map<string, number>();

  constructor(private readonly intervalMs = DEFAULT_INTERVAL_MS) {}

  shouldEmit(key: string, now = Date.now()): boolean {
    if (isWithin(this.intervalMs, this.emittedAt.get(key) ?? -Infinity, now)) return false;
    this.emittedAt.set(key, now);
    return true;
  }

  /** Forgets one key, or all of them. */
  reset(key?: string): void {
    if (key === undefined) this.emittedAt.clear();
    else this.emittedAt.delete(key);
  }
}
