import { SEARCH_DOMAIN } from '@/settings/content-probe';

export interface ProbeBodyClass {
  class:
    | 'rate_limit'
    | 'bot_challenge'
    | 'captcha'
    | 'redirect'
    | 'geo_block'
    | 'marker_present'
    | 'degraded_marker_drift'
    | 'marker_absent_unknown';
  subClass?: string;
  confidence: 'high' | 'medium' | 'low';
}

/** One pass over the body: a page may be a megabyte long, and others get their turn between two passes. */
type Sign = (body: string) => boolean;

const holds =
  (pattern: RegExp): Sign =>
  (body) =>
    pattern.test(body);

/**
 * Looks into every stretch that the pattern finds. One pattern for both would, on a page made
 * for it, search to the end of the page again from every opening.
 */
const within =
  (stretch: RegExp, test: Sign): Sign =>
  (body) =>
    body.match(stretch)?.some(test) ?? false;

const PLAYABILITY = /"playabilityStatus"\s*:\s*\{[^}]*/g;
const PLAYABILITY_IN_ANY_CASE = new RegExp(PLAYABILITY, 'gi');

function refusesForRights(playability: string): boolean {
  const refusal = playability.search(/"status"\s*:\s*"(?:ERROR|UNPLAYABLE)"/i);
  const reason = /"reason"\s*:\s*"[^"]*(?:not available in your country|geographic restrictions|copyright owner)/i;
  return refusal >= 0 && reason.test(playability.slice(refusal));
}

const refusedForRights = within(PLAYABILITY_IN_ANY_CASE, refusesForRights);

const challenge = (subClass: string): ProbeBodyClass => ({ class: 'bot_challenge', subClass, confidence: 'high' });
const geoBlock = (subClass: string): ProbeBodyClass => ({ class: 'geo_block', subClass, confidence: 'high' });
const RECAPTCHA: ProbeBodyClass = { class: 'captcha', subClass: 'recaptcha', confidence: 'medium' };
const THROTTLED: ProbeBodyClass = { class: 'rate_limit', subClass: 'throttle_body', confidence: 'medium' };

export const SORRY_PAGE = /\/sorry\/(?:index|CaptchaRedirect)/i;
export const SORRY: ProbeBodyClass = { class: 'captcha', subClass: 'sorry_redirect', confidence: 'high' };

/** What a body shows in place of the page. The first row whose signs are all there decides. */
export const BODY_SIGNS: readonly (readonly [ProbeBodyClass, ...Sign[]])[] = [
  [challenge('login_required'), within(PLAYABILITY, holds(/"status"\s*:\s*"LOGIN_REQUIRED"/))],
  [challenge('login_required'), holds(/"reason"\s*:\s*"Sign in to confirm/)],
  [challenge('login_required'), holds(/Sign in to confirm (?:that )?you['’]re not a bot/i)],
  [challenge('age_gate'), holds(/Sign in to confirm your age/i)],
  [challenge('unusual_traffic'), holds(/Our systems have detected unusual traffic/i)],
  [challenge('unusual_traffic'), holds(/detected unusual traffic from your computer network/i)],
  [SORRY, holds(SORRY_PAGE)],
  [RECAPTCHA, holds(/We['’]re sorry, but your computer or network may be sending automated queries/i)],
  [RECAPTCHA, holds(/To protect our users, we can['’]t process your request/i)],
  [RECAPTCHA, holds(new RegExp(`${SEARCH_DOMAIN.replaceAll('.', '\\.')}/recaptcha/api`, 'i'))],
  [RECAPTCHA, holds(/g(?:recaptcha\.execute|-recaptcha)/i)],
  [geoBlock('country_blocked'), within(/errorScreen[^}]*/g, holds(/countryGeoRestrictedRenderer/))],
  [geoBlock('copyright'), refusedForRights, holds(/copyright (?:owner|grounds|holder)/i)],
  [geoBlock('country_blocked'), refusedForRights],
  [geoBlock('copyright'), holds(/blocked it on copyright grounds/i)],
  [geoBlock('copyright'), holds(/removed by the uploader/i)],
  [geoBlock('country_blocked'), holds(/This video is (?:not available in your|unavailable in this) country/i)],
  [geoBlock('country_blocked'), holds(/該影片在您所在的國家\/地區無法觀看/)],
  [THROTTLED, holds(/Too Many Requests/i)],
  [THROTTLED, holds(/You have been temporarily rate[- ]limited/i)],
];
