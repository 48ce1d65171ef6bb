/*
 * Runs tables of inputs through the body classifiers and the helpers that cut samples from a
 * response. Many rows fit more than one rule on purpose, so they pin down which rule goes first as
 * well as what each one finds. A change in the order of the checks therefore shows up here even
 * when no single pattern has changed.
 */
import {
  classifyBodyMarker,
  classifyProbeBody,
  decodeBodyTextForClassification,
  encodeBodySampleBase64,
  filterResponseHeadersForC3,
  shouldSuppressBodySampleForPii,
} from '.';
import type { ProbeBodyInput } from './body-class';
import type { BodyMarkerInput } from './body-marker';

/**
 * Joins the values in the order in which the verdict's keys were set, such as `captcha recaptcha
 * medium`. A key that is left out adds nothing, as in `marker_present high`; one set to undefined
 * would leave a double space and fail the comparison.
 */
const verdict = (input: ProbeBodyInput) => Object.values(classifyProbeBody(input)).join(' ');
const TITLE = '<title>YouTube</title>';

test.each<[ProbeBodyInput, string]>([
  [{ status: 429, finalUrl: 'https://consent.google.com/' }, 'rate_limit http_429 high'],
  [{ status: 503, retryAfter: ' 120 ' }, 'rate_limit http_503_retry high'],
  [{ status: 503, retryAfter: 'Wed, 21 Oct 2026 07:28:00 GMT', body: '' }, 'marker_absent_unknown low'],
  [{ status: 302, finalUrl: 'https://Consent.YouTube.com/m' }, 'bot_challenge consent_redirect high'],
  [{ status: 200, finalUrl: 'https://www.google.com/sorry/CaptchaRedirect' }, 'captcha sorry_redirect high'],
  [{ status: 307 }, 'redirect http_307 high'],
  [{ status: 304 }, 'redirect http_304_not_modified high'],
  [{ status: 300 }, 'redirect http_3xx high'],
  [{ body: 'x'.repeat(5000) }, 'degraded_marker_drift low'],
  [{ body: 'x', contentLength: 5000 }, 'degraded_marker_drift low'],
])('a response is classed by its head before its body: %#', (input, expected) => {
  // The row is spread last, so its own body wins. Rows without one carry a genuine page title, and
  // still must get the verdict of their status or address.
  expect(verdict({ body: TITLE, ...input })).toBe(expected);
});

// The stretch searched after `playabilityStatus` ends at the first closing brace, so a
// `LOGIN_REQUIRED` in a neighbouring object does not count. Where a page shows two signs, the
// earlier row of `BODY_SIGNS` decides: unusual traffic beats `g-recaptcha`, even though it stands
// later in the text.
test.each([
  ['{"playabilityStatus": {"a": 1, "status": "LOGIN_REQUIRED"}}', 'bot_challenge login_required high'],
  ['{"playabilityStatus": {"status": "OK"}, "other": {"status": "LOGIN_REQUIRED"}}', 'marker_present high'],
  ['{"reason":"Sign in to confirm your age"}', 'bot_challenge login_required high'],
  ['SIGN IN to confirm that you’re not a bot', 'bot_challenge login_required high'],
  ['Sign in to confirm your age', 'bot_challenge age_gate high'],
  ['<div class="g-recaptcha">Our systems have detected unusual traffic', 'bot_challenge unusual_traffic high'],
  ['<form action="/sorry/index"><div class="g-recaptcha">', 'captcha sorry_redirect high'],
  ['<script src="https://www.google.com/recaptcha/api.js">', 'captcha recaptcha medium'],
  ['grecaptcha.execute()', 'captcha recaptcha medium'],
  ['"errorScreen":{"countryGeoRestrictedRenderer":{}}', 'geo_block country_blocked high'],
  ['"errorScreen":{},"countryGeoRestrictedRenderer":{}', 'marker_present high'],
  ['"playabilityStatus":{"status":"ERROR","reason":"By geographic restrictions"}', 'geo_block country_blocked high'],
  ['"playabilityStatus":{"status":"UNPLAYABLE","reason":"The copyright owner says no"}', 'geo_block copyright high'],
  ['"playabilityStatus":{"status":"OK","reason":"The copyright owner says yes"}', 'marker_present high'],
  ['This video was removed by the uploader', 'geo_block copyright high'],
  ['該影片在您所在的國家/地區無法觀看', 'geo_block country_blocked high'],
  ['You have been temporarily rate limited', 'rate_limit throttle_body medium'],
])('a page with %s is %s', (text, expected) => {
  expect(verdict({ status: 200, body: TITLE + text })).toBe(expected);
});

test('a global marker is found every time', () => {
  // Both calls must share one RegExp object. With the `g` flag, `test` would leave `lastIndex` at
  // 6 after finding `GitHub`, and a second search from there would find nothing.
  const input = { body: 'GitHub', marker: /github/gi };
  expect([verdict(input), verdict(input)]).toEqual(['marker_present high', 'marker_present high']);
});

const GOOGLE = { server: 'GVS 1.0' };
const NO_SNIFF = { 'x-content-type-options': 'nosniff' };

test.each<[string, number, string, Partial<BodyMarkerInput>]>([
  ['google_normal', 206, 'ftyp', { headersLower: { 'content-type': 'video/mp4' } }],
  ['unknown', 206, 'ftyp', { contentType: 'video/mp4', piiSuppressed: true }],
  ['google_security_stub_403', 403, '', { headersLower: NO_SNIFF }],
  ['carrier_inject_blank', 403, 'ten bytes.', { headersLower: NO_SNIFF }],
  ['google_signature_missing_400', 400, '', { headersLower: GOOGLE }],
  ['google_cdn_block_403', 403, 'forbidden', { headersLower: GOOGLE }],
  ['google_reject', 404, '<html><head>', { headersLower: GOOGLE }],
  ['interstitial', 200, 'this site has been blocked', {}],
  ['carrier_inject_html', 200, '<html>top up now', { bodyBytes: 101 }],
  ['cn_dpi_reset', 502, '', {}],
  ['unknown', 502, 'no', { headersLower: GOOGLE }],
])('an answer to a request for video is %s: %i "%s"', (expected, httpStatus, text, rest) => {
  // The byte count follows the text unless a row sets its own. The `carrier_inject_html` row does
  // so because that class needs more than 100 bytes and its text is far shorter.
  expect(classifyBodyMarker({ httpStatus, bodyTextLower: text, bodyBytes: text.length, ...rest })).toBe(expected);
});

test('a sample of a response is bounded and holds nothing personal', () => {
  // Byte 0xe4 is `ä` when each byte becomes one character, but a run of them is not valid UTF-8.
  // The 2000 bytes exceed both limits, so the results show the cuts at 200 and 1024.
  const body = new Uint8Array(2000).fill(0xe4);
  expect(atob(encodeBodySampleBase64(body))).toBe('ä'.repeat(200));
  expect(decodeBodyTextForClassification(body)).toBe('ä'.repeat(1024));

  // `Set-Cookie` is not on the allowlist, and an empty `Via` counts as absent, so only `server` is
  // left.
  const headers = new Headers({ 'Set-Cookie': 'id=1', Server: 'gvs', Via: '' });
  expect(filterResponseHeadersForC3({ header: (name) => headers.get(name) })).toEqual({ server: 'gvs' });
  expect(filterResponseHeadersForC3({ header: () => null })).toBeUndefined();
  expect(['/v?range=0-1', '/v?SIG=a'].map(shouldSuppressBodySampleForPii)).toEqual([false, true]);
});
