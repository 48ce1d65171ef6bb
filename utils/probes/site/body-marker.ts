/**
 * Sorts one reply to a request for video into a single class by a chain of checks in which the
 * first match returns. Several later checks lean on earlier ones having failed, so their order is
 * part of the result. The phrases are compared literally, so the caller must pass the text already
 * in lower case and the headers under lower-case names.
 */
export type BodyMarkerClass =
  | 'google_normal'
  | 'google_security_stub_403'
  | 'google_signature_missing_400'
  | 'google_cdn_block_403'
  | 'google_reject'
  | 'interstitial'
  | 'carrier_inject_html'
  | 'cn_dpi_reset'
  | 'carrier_inject_blank'
  | 'unknown';

export interface BodyMarkerInput {
  bodyBytes: number;
  bodyTextLower: string;
  /** By lower-case name. */
  headersLower?: Record<string, string>;
  piiSuppressed?: boolean;
  httpStatus?: number;
  contentType?: string;
}

const INTERSTITIAL_PHRASES = [
  'please complete',
  'please verify',
  'access denied',
  'access blocked',
  '<title>connection',
  'has been blocked',
  'blocked by',
];

/** Statuses with which the video CDN itself sends next to nothing. */
const TERSE_STATUSES = [200, 204, 400, 403];

/** Who answered a request for video, and with what: the CDN, or somebody on the way to it. */
export function classifyBodyMarker(input: BodyMarkerInput): BodyMarkerClass {
  const { bodyBytes: bytes, bodyTextLower: text, headersLower: headers = {}, httpStatus: status } = input;
  if (input.piiSuppressed) return 'unknown';

  const has = (phrase: string) => text.includes(phrase);
  // An explicit `contentType` outranks the header. With neither, the type is an empty string,
  // which the check for the empty 403 below accepts.
  const type = (input.contentType ?? headers['content-type'] ?? '').toLowerCase();
  const noSniff = /nosniff/i.test(headers['x-content-type-options'] ?? '');
  const googleServer = /sffe|gvs|gws/i.test(headers.server ?? '');
  const googleBody = ['googlevideo', 'forbidden', '<title>google'].some(has) || ['<html', '<head'].every(has);
  const html = ['<!doctype html', '<html', '<head'].some(has);

  if ((status === 200 || status === 206) && bytes > 0 && /^(video|audio|image)\//.test(type)) return 'google_normal';
  // The body must be empty: a 403 with `nosniff` and ten bytes of text misses this row and ends as
  // `carrier_inject_blank`.
  if (status === 403 && bytes === 0 && noSniff && (type === '' || type.startsWith('text/plain'))) {
    return 'google_security_stub_403';
  }
  if (status === 400 && bytes < 4096 && googleServer) return 'google_signature_missing_400';
  if (bytes > 0 && googleServer && googleBody) return status === 403 ? 'google_cdn_block_403' : 'google_reject';
  if (bytes > 0 && (INTERSTITIAL_PHRASES.some(has) || ['captcha', 'challenge'].every(has))) return 'interstitial';
  if (bytes > 100 && html && !googleServer && !googleBody) return 'carrier_inject_html';

  const tinyAndForeign = bytes < 50 && !googleServer;
  // An empty 502 without a Google server header ends here. An empty 403, or a reply with no known
  // status, goes on to `carrier_inject_blank`.
  if (tinyAndForeign && status !== undefined && !TERSE_STATUSES.includes(status)) return 'cn_dpi_reset';
  return bytes === 0 || tinyAndForeign ? 'carrier_inject_blank' : 'unknown';
}
