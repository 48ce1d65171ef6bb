import { CaptivePortalState } from './captive-portal-state';

export { CaptivePortalState };

/** The native marker whose context `receiveNativeCaptiveAction` takes. */
export const CAPTIVE_ACTION_TAG = 'android-captive-portal-action';

export const captivePortalState = new CaptivePortalState();
