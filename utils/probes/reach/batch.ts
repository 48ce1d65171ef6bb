import { fireAndForgetScopeGate } from '@/utils/probes/scope';
import type { ReachSite } from '@/utils/routing/content-reach';
import { probeLivestreamReachOnce, type ReachProbeResult } from './probe';

const WORKERS = 4;

export interface ReachBatchOptions {
  /** Probes so many sites only, chosen at random. */
  sampleN?: number;
}

export function sampleReachSites(sites: readonly ReachSite[], sampleN = 0, random = Math.random): readonly ReachSite[] {
  if (sampleN === 0) return sites;
  const left = [...sites];
  const drawn: ReachSite[] = [];
  while (drawn.length < sampleN && left.length > 0) drawn.push(...left.splice(Math.floor(random() * left.length), 1));
  return drawn;
}

interface Batch {
  name: 'livestream' | 'whatsapp' | 'telegram' | 'wa_chat_dns';
  /** No further site is begun after this time. */
  limitMs?: number;
  onResult?(result: ReachProbeResult): void | Promise<void>;
}

/** Probes the sites a few at a time, for as long as their tunnel stands. The results come in the order of their end. */
export async function probeInTurns(sites: readonly ReachSite[], batch: Batch): Promise<ReachProbeResult[]> {
  const waiting = [...sites];
  const results: ReachProbeResult[] = [];
  const mayGoOn = fireAndForgetScopeGate(batch.name, () => waiting.length);
  const endsAt = Date.now() + (batch.limitMs ?? Infinity);

  async function work(): Promise<void> {
    while (mayGoOn() && Date.now() < endsAt) {
      const site = waiting.shift();
      if (!site) return;
      const result = await probeLivestreamReachOnce(site);
      results.push(result);
      await batch.onResult?.(result);
    }
  }

  await Promise.all(Array.from({ length: Math.min(WORKERS, sites.length) }, work));
  return results;
}
