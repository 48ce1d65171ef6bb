import { getFireMarkerCount } from './fire';

/** Markers without which a build is not worth shipping: they show that the engine runs on a profile of ours. */
export const SHIP_CRITICAL_TAGS = ['android-vpn-start', 'android-outbound-applied', 'vpn93-profile-digest'] as const;

/** Fails when the marker has not fired in this run of the app. */
export function assertFireMarkerFired(tag: string, note?: string): void {
  if (getFireMarkerCount(tag) > 0) return;
  throw new Error(`[FireMarker] phantom-completion assertion failed: tag=${tag}${note ? ` (${note})` : ''}`);
}
