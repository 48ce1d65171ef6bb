/*
 * Answers for a video CDN, for the player API that hands out its URLs and for a speed test
 * download. The player route signs a URL through signedUrls, and the CDN route asks the same
 * object whether a request carries such a signature, so a caller has to go through the player
 * first. Bodies are zero-filled arrays: lengths, statuses and headers are what a probe can judge.
 */
import { PROBE_SITE_HOSTS, PROBE_VIDEO_ID, VIDEO_CDN_DOMAIN, VIDEO_EDGE_HOSTS } from '@/settings/content-probe';
import { SPEED_TEST_HOST } from '@/settings/speed-test';
import { asRecord, asText } from '@/utils/common/check';
import type { Reply, ServiceRequest } from '../exchange';
import type { Stage } from './stage';

/** Longer than any range that a probe asks for, so that a probe without its range shows. */
const VIDEO_BYTES = 3 * 1_048_576;
const LARGEST_DOWNLOAD = 16 * 1_048_576;
const EDGE_HEADERS = { server: 'gvs 1.0', 'x-content-type-options': 'nosniff' };

function sendRange({ header }: ServiceRequest, length: number, headers: Record<string, string>): Reply {
  // A missing range, a list of ranges or a suffix such as bytes=-500 does not match, and gets the
  // whole body with 200.
  const range = /^bytes=(\d+)-(\d*)$/.exec(header('range') ?? '');
  if (!range) return { status: 200, headers, body: new Uint8Array(length) };
  const first = Number(range[1]);
  // An open end such as bytes=900- becomes Infinity and is cut to the last byte. With a length of
  // 1000, bytes=900-2000 is sent as 900-999, which is 100 bytes, while bytes=1000- leaves first
  // above last and gets 416.
  const last = Math.min(Number(range[2] || Infinity), length - 1);
  if (first > last) return { status: 416, headers: { ...headers, 'content-range': `bytes */${length}` } };
  const part = { ...headers, 'content-range': `bytes ${first}-${last}/${length}` };
  return { status: 206, headers: part, body: new Uint8Array(last - first + 1) };
}

function playerAnswer({ body, header }: ServiceRequest, streamUrl: string): Reply {
  const client = asRecord(asRecord(body['context'])?.['client']);
  const isJson = header('content-type')?.startsWith('application/json');
  if (!isJson || !asText(client?.['clientName']) || !asText(client?.['clientVersion'])) {
    const error = { code: 400, message: 'Precondition check failed.', status: 'FAILED_PRECONDITION' };
    return { status: 400, body: { error } };
  }
  // An unknown video is still a 200. The failure stands in playabilityStatus, and no streamingData
  // comes with it.
  const playback =
    body['videoId'] === PROBE_VIDEO_ID
      ? { playabilityStatus: { status: 'OK' }, streamingData: { adaptiveFormats: [{ itag: 18, url: streamUrl }] } }
      : { playabilityStatus: { status: 'ERROR', reason: 'Video unavailable' } };
  return { status: 200, body: { responseContext: { visitorData: 'CgtWaXNpdG9y' }, ...playback } };
}

/** The video CDN, which serves signed URLs only, the player API that hands them out, and the speed test. */
export function playVideo({ play, state: { signedUrls } }: Stage): void {
  play(`GET https://*.${VIDEO_CDN_DOMAIN}/videoplayback`, (request) =>
    signedUrls.isSigned(request)
      ? sendRange(request, VIDEO_BYTES, { ...EDGE_HEADERS, 'content-type': 'video/mp4' })
      : { status: 403, headers: { ...EDGE_HEADERS, 'content-type': 'text/plain' } },
  );

  play(`POST https://${PROBE_SITE_HOSTS.playerApi.host}/youtubei/v1/player`, (request) =>
    playerAnswer(request, signedUrls.sign(VIDEO_EDGE_HOSTS[0])),
  );

  play(`GET https://${SPEED_TEST_HOST}/__down`, ({ query }) => {
    const length = Number(query.get('bytes'));
    // Checked before the array is made, so one request allocates 16 MiB at most. Text such as abc
    // becomes NaN and gets 400; 0 is allowed and gives an empty body.
    if (!Number.isInteger(length) || length < 0 || length > LARGEST_DOWNLOAD) return { status: 400 };
    return { status: 200, headers: { 'content-type': 'application/octet-stream' }, body: new Uint8Array(length) };
  });
}
