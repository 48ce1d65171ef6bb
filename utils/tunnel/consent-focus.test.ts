/*
 * Checks that the failure type counts only as a property of the error, not as a bare string.
 */
import { isVpnFocusNotReady } from './consent-focus';

test.each([
  [{ vpnConsentFailureType: 'activity_unavailable' }, true],
  [Object.assign(new Error('no'), { vpnConsentFailureType: 'vpn_permission_denied' }), false],
  ['activity_unavailable', false],
  [null, false],
])('the error %j means that the app was not in front: %s', (error, expected) => {
  expect(isVpnFocusNotReady(error)).toBe(expected);
});
