import type { DNS_FINAL_LEG_TAGS } from '@/settings/engine';

/**
 * What the engine session has learned about the running tunnel and every profile build
 * must heed. It lasts until the session changes it.
 */
type DnsFinalLegTag = (typeof DNS_FINAL_LEG_TAGS)[number];

let dnsFinalLegOverride: DnsFinalLegTag | null = null;
let googleEgressRouteSuppressed = false;
let videoRouteExperiment = false;

export const getDnsFinalLegOverride = (): DnsFinalLegTag | null => dnsFinalLegOverride;

export function setDnsFinalLegOverride(tag: DnsFinalLegTag | null): void {
  dnsFinalLegOverride = tag;
}

export const isGoogleEgressRouteSuppressed = (): boolean => googleEgressRouteSuppressed;

export function setGoogleEgressRouteSuppressed(flag: boolean): void {
  googleEgressRouteSuppressed = flag;
}

/** Whether the last node profile built takes part in the video-route experiment. */
export const getVlessFbGoogleVideoRouteExperimentFlag = (): boolean => videoRouteExperiment;

export function setVlessFbGoogleVideoRouteExperimentFlag(flag: boolean): void {
  videoRouteExperiment = flag;
}
