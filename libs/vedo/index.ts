import { VEdo } from './vedo';

export { VpnStopError } from './session/stop';
export { VEdo };

/** The one engine session of the app. */
export const vedo = new VEdo();
