import { currentAppState } from '@/platform/app-state';
import { asRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';

const loadedAt = Date.now();

/** Whether the system could not ask for the VPN consent because the app was not in front. */
export function isVpnFocusNotReady(error: unknown): boolean {
  return asRecord(error)?.['vpnConsentFailureType'] === 'activity_unavailable';
}

export function logVpnFocusNotReady(lane: string): void {
  const sinceJsLoadMs = Date.now() - loadedAt;
  logApp('warn', '[VPN-379] consent.focus_not_ready', {
    lane,
    appState: currentAppState(),
    sinceJsLoadMs,
    toast: 'neutral',
  });
}
