/*
 * Measures a few sites at once and logs a single summary. The tunnel is checked before and after,
 * and a run that loses it logs nothing. The reach batches start afterwards and are not waited for.
 */
import type { Clock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import { runLivestreamReachBatch, runTelegramReachBatch, runWhatsappReachBatch } from '@/utils/probes/reach';
import { LIGHT_PROBE_SITES, type ProbedNode } from '@/utils/probes/records';
import { probeSite } from '@/utils/probes/site';
import { isConnectionSwitchInFlight } from '@/utils/tunnel/connection-switch';
import { presentTunnel } from '../tunnel';
import type { Slot } from './slot';

const SAMPLE = { sampleN: 3 };

export function createLiteProbe(slot: Slot, clock: Clock) {
  let isRunning = false;

  async function probe(nodeId: number): Promise<void> {
    const tunnel = presentTunnel(clock);
    if (!(await tunnel.isUp())) return;
    const startedAt = clock.now();
    // Noted only once the tunnel is up, so an attempt without one does not count as a start.
    slot.noteLiteStart();
    const sites = await Promise.all(LIGHT_PROBE_SITES.map(probeSite));
    if (!(await tunnel.isUp())) return;

    void Promise.allSettled([runLivestreamReachBatch(SAMPLE), runWhatsappReachBatch(SAMPLE), runTelegramReachBatch()]);
    logApp('info', '[ContentPlaneProbe] lite summary', {
      nodeId,
      pass: sites.filter((site) => site.ok).length,
      total: sites.length,
      elapsedMs: clock.now() - startedAt,
    });
  }

  /** Four sites and a sample of the services, to spare the member's traffic. Its findings go to the log only. */
  return async function runForegroundLiteProbe({ nodeId }: ProbedNode): Promise<void> {
    // The flag is set before the first await, so of two calls in a row the second turns back. It
    // is cleared on failure too.
    if (slot.runInFlight() || isRunning || isConnectionSwitchInFlight()) return;
    isRunning = true;
    await probe(nodeId).finally(() => {
      isRunning = false;
    });
  };
}
