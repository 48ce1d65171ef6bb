import { MEMBER_RT_DIAL_MAP_MAX } from './dial-map';
import { MEMBER_RT_LATE_SLACK_MS } from './fetch-slot';

/** States where this platform's detector had a choice. Nothing reads it. */
export const MEMBER_RT_ANDROID_CHOICES = {
  otherError: 'transient',
  syncSkip: 'busy',
  syncSkipNotConnected: 'teardown',
  lateSlackMs: MEMBER_RT_LATE_SLACK_MS,
  bgTimerDeferredToForeground: false,
  dialMapMax: MEMBER_RT_DIAL_MAP_MAX,
  legsSource: 'observed-per-engine-instance',
} as const;
