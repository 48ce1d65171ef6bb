import { VIDEO_EDGE_HOSTS } from '@/settings/content-probe';
import { parseUrl } from '@/utils/common/check';
import { loggableHostOf } from '@/utils/probes/signed-urls';
import { DOWNLOAD_BYTES } from './download';

/** The CDN refuses it for want of a signature; the refusal shows that the edge is reached. */
export const syntheticUrl = (host: string = VIDEO_EDGE_HOSTS[0]) =>
  `https://${host}/videoplayback?range=0-${DOWNLOAD_BYTES - 1}`;

export const urlHasSigParam = (url: string) => /[?&]sig(nature)?=/i.test(url);

const RESOLUTIONS: Readonly<Record<number, string>> = {
  18: '360p',
  22: '720p',
  133: '240p',
  134: '360p',
  135: '480p',
  136: '720p',
  137: '1080p',
};

/** Which video an address names, and in which format. */
export function videoFieldsOf(url: string) {
  const query = parseUrl(url)?.searchParams;
  const digits = /^0*([1-9]\d{0,4})$/.exec(query?.get('itag') ?? '')?.[1];
  const itag = digits === undefined ? null : Number(digits);
  return {
    itag,
    resolution: RESOLUTIONS[itag ?? 0] ?? 'unknown',
    video_id: /^[\w-]{6,32}$/.exec(query?.get('id') ?? '')?.[0] ?? null,
  };
}

function integerOf(text: string | null): number | null {
  const value = Number.parseInt(text ?? '', 10);
  return Number.isNaN(value) ? null : value;
}

/** How a signed address is built. What the video app's own addresses look like cannot be seen from here. */
export function shapeFieldsOf(url: string) {
  const address = parseUrl(url);
  const parameter = (name: string) => address?.searchParams.get(name) ?? null;
  const expire = integerOf(parameter('expire'));
  const shape = {
    host_prefix: address ? (/^r\d+---sn-[a-z\d]+/i.exec(address.host)?.[0] ?? 'no-r-prefix') : 'parse-error',
    itag: integerOf(parameter('itag')),
    client_shape: address ? (parameter('c') ?? 'unknown') : 'parse-error',
  };
  return {
    host: loggableHostOf(url),
    host_prefix_pattern: shape.host_prefix,
    itag: shape.itag,
    client_shape: shape.client_shape,
    sig_param_present: urlHasSigParam(url),
    ip_param_present: parameter('ip') !== null,
    expire_param_age_seconds: expire === null ? null : expire - Math.floor(Date.now() / 1000),
    bo_pool_shape: shape,
    observed_shape: null,
    shape_match_score: null,
    missing_fields: ['observed_shape', 'shape_match_score', ...(address ? [] : ['url_parse_failed'])],
    ...(!address && { parse_error: true }),
  };
}
