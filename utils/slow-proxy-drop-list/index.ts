import { systemClock, type Clock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';

const LATENCY_THRESHOLD_MS = 5_000;
const SLOW_SAMPLE_THRESHOLD = 3;
const DROP_DURATION_MS = 60_000;

export interface SlowProxyVerdict {
  newlyDropped: boolean;
  slowCount: number;
  /** 0 while the outbound is only counted. */
  dropUntil: number;
  dropDurationMs: number;
}

/** Counts slow handshakes by outbound; a few in a row drop it for a while. */
export function createSlowProxyDropList(clock: Clock = systemClock) {
  const entries = new Map<string, Pick<SlowProxyVerdict, 'slowCount' | 'dropUntil'>>();

  function recordSlowProxySample(outboundTag: string, latencyMs: number): SlowProxyVerdict {
    const tag = outboundTag.trim();
    const nothing = { newlyDropped: false, slowCount: 0, dropUntil: 0, dropDurationMs: DROP_DURATION_MS };
    if (tag === '' || !Number.isFinite(latencyMs) || latencyMs <= 0) return nothing;
    const prior = entries.get(tag) ?? nothing;
    if (prior.dropUntil > clock.now()) return { ...nothing, ...prior };

    const sample = { tag, latencyMs, latencyThresholdMs: LATENCY_THRESHOLD_MS };
    if (latencyMs < LATENCY_THRESHOLD_MS) {
      const data = { ...sample, priorSlowCount: prior.slowCount };
      if (entries.delete(tag)) logApp('info', '[SlowProxyDropList] sample below threshold, reset partial counter', data);
      return nothing;
    }

    const slowCount = prior.slowCount + 1;
    const newlyDropped = slowCount >= SLOW_SAMPLE_THRESHOLD;
    const dropUntil = newlyDropped ? clock.now() + DROP_DURATION_MS : 0;
    entries.set(tag, { slowCount, dropUntil });
    if (newlyDropped) {
      const data = { ...sample, slowCount, dropDurationMs: DROP_DURATION_MS, dropUntil };
      logApp('warn', '[SlowProxyDropList] outbound dropped for slow proxy', data);
    } else {
      const data = { ...sample, slowCount, slowSampleThreshold: SLOW_SAMPLE_THRESHOLD };
      logApp('info', '[SlowProxyDropList] slow sample recorded (below threshold)', data);
    }
    return { ...nothing, newlyDropped, slowCount, dropUntil };
  }

  return { recordSlowProxySample };
}

export const { recordSlowProxySample } = createSlowProxyDropList();
