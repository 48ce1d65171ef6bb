import { devConsole } from '@/platform/console';
import { dropLegacyQueue } from './legacy-queue';

export type { ConnectivityEvent, ProbeBatchResult } from './events';
export { flushConnectivityQueue, getConnectivityQueueSize, getRetryBackoffsMs } from './legacy-queue';
export { reportConnectivity } from './report';
export { getSlowProxyDropEmitCount, reportExperiment, reportSlowProxyDrop } from './special-events';

dropLegacyQueue().catch((error: unknown) => devConsole.warn('[ConnectivityReporter] old queue stays:', error));
