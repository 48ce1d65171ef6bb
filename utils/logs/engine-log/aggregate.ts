import type { AggregateGroup } from './classify';
import { sampleOf } from './sample';

export interface AggregateSummary {
  group: AggregateGroup;
  count: number;
  durationMs: number;
  samples: string[];
}

interface Bucket {
  count: number;
  firstAt: number;
  samples: string[];
}

const FLUSH_COUNT = 50;
const FLUSH_AGE_MS = 30_000;
const MAX_SAMPLES = 5;
const PRINTED_SAMPLES = 3;

const LABELS: Record<AggregateGroup, string> = {
  'close-trace': 'sing-box close trace',
  'urltest-available': 'urltest outbound available',
  'tun-route': 'tun routing/sniff',
  'connection-lifecycle': 'connection upload/download lifecycle',
};

export function formatAggregateSummary({ group, count, durationMs, samples }: AggregateSummary): string {
  const printed = samples.length > 0 ? ` samples=${JSON.stringify(samples.slice(0, PRINTED_SAMPLES))}` : '';
  return `[singbox-summary] ${LABELS[group]} count=${count} durationMs=${durationMs}${printed}`;
}

/** Counts routine lines by group. It has no timer: a group is summed up when a line fills it or on request. */
export class SingboxBatchAggregator {
  private readonly buckets = new Map<AggregateGroup, Bucket>();

  /** The group's summary when this line was the last to fit in. */
  ingest(group: AggregateGroup, line: string, now = Date.now()): AggregateSummary | null {
    let bucket = this.buckets.get(group);
    if (!bucket) this.buckets.set(group, (bucket = { count: 0, firstAt: now, samples: [] }));
    bucket.count += 1;
    if (bucket.samples.length < MAX_SAMPLES) bucket.samples.push(sampleOf(group, line));
    const isFull = bucket.count >= FLUSH_COUNT || now - bucket.firstAt >= FLUSH_AGE_MS;
    return isFull ? this.flush(group, now) : null;
  }

  flush(group: AggregateGroup, now = Date.now()): AggregateSummary | null {
    const bucket = this.buckets.get(group);
    if (!bucket) return null;
    this.buckets.delete(group);
    return { group, count: bucket.count, durationMs: now - bucket.firstAt, samples: bucket.samples };
  }

  flushAll(now = Date.now()): AggregateSummary[] {
    return [...this.buckets.keys()].flatMap((group) => this.flush(group, now) ?? []);
  }

  peek(group: AggregateGroup): { count: number; samples: string[] } | null {
    const bucket = this.buckets.get(group);
    return bucket ? { count: bucket.count, samples: [...bucket.samples] } : null;
  }
}
