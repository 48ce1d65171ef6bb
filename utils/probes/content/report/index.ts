/*
 * Hands one run to the separate reporters in two stages. The first needs only the measurements and
 * covers the single probes, site by site where there are several. The second also takes the
 * finished summary and passes it to the markers, the log and the backend.
 */
import type { ContentPlaneProbeArgs } from '@/utils/probes/records';
import type { Measurements } from '../measure';
import { fireDohEfficacy } from './doh-efficacy';
import { fireNoCleanEgress } from './exit';
import { reportPlayerOutcome } from './player';
import { fireRouteExperiment } from './route-experiment';
import { reportSite } from './sites';
import { fireSummaryRecorded, logSummary, sendSummary, type CompleteSummary } from './summary';
import { fireVideoPlaybackOutcome, logDelivery, logThroughput } from './video';

/** Writes down what each probe of a run found. */
export function reportMeasurements(run: Measurements, args: ContentPlaneProbeArgs): void {
  reportPlayerOutcome(run);
  fireNoCleanEgress(run);
  logDelivery(run);
  logThroughput(run);
  for (const site of run.sites) {
    reportSite(site, run);
    // The caller opts in per run. No filter by site is needed here, as the experiment itself drops
    // sites outside the video CDN.
    if (args.vlessFbGoogleVideoRouteExperiment) fireRouteExperiment(site, run);
  }
  fireVideoPlaybackOutcome(run);
}

/** Tells the log and the backend of a run that was recorded. */
export function reportSummary(summary: CompleteSummary, run: Measurements): void {
  fireSummaryRecorded(summary);
  fireDohEfficacy(run);
  logSummary(summary, run.deviceClass);
  sendSummary(summary);
}
