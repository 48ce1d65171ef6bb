/*
 * Classifies the reply of the two video labels and flattens the verdict into report fields, adding
 * which part of the reply gave the wall away. The source is worked out from the verdict's class
 * and subclass alone, so a new subclass that comes from a status or an address must be added to
 * `detectedVia`, or it is reported as `body`.
 */
import { PROBE_SITE_HOSTS } from '@/settings/content-probe';
import { parseUrl } from '@/utils/common/check';
import type { Pause } from '@/utils/common/long-text';
import type { LoginProbeFields } from '@/utils/probes/records';
import { classifyLongProbeBody, type ProbeBodyInput } from './body-class';
import type { ProbeBodyClass } from './body-signs';

const LOGIN_PROBE_LABELS: readonly string[] = [PROBE_SITE_HOSTS.video.label, PROBE_SITE_HOSTS.playerApi.label];
const WALLS: readonly ProbeBodyClass['class'][] = ['bot_challenge', 'captcha', 'rate_limit', 'geo_block'];

function detectedVia({ class: bodyClass, subClass }: ProbeBodyClass): LoginProbeFields['loginProbeDetectedVia'] {
  // This comes first because classes that are no wall, such as `redirect` or `marker_present`,
  // must not reach the fallback to `body`.
  if (!WALLS.includes(bodyClass)) return 'clean';
  if (subClass === 'http_429' || subClass === 'http_503_retry') return 'status';
  return subClass === 'consent_redirect' || subClass === 'sorry_redirect' ? 'final_url' : 'body';
}

/** Whether the video site put up a wall, and what showed it. Other sites get no fields. */
export async function s53ClassifyLoginProbe(
  { label, ...response }: ProbeBodyInput & { label: string },
  pause: Pause,
): Promise<LoginProbeFields> {
  if (!LOGIN_PROBE_LABELS.includes(label)) return {};
  const verdict = await classifyLongProbeBody(response, pause);
  return {
    loginProbeClass: verdict.class,
    loginProbeSubClass: verdict.subClass,
    loginProbeDetectedVia: detectedVia(verdict),
    loginProbeRedirectHost: parseUrl(response.finalUrl)?.host,
  };
}
