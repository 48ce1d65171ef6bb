import { VIDEO_CDN_DOMAIN } from '@/settings/content-probe';
import { asList, asRecord, parseUrl } from '@/utils/common/check';
import { PROBE_HEADERS } from '@/utils/probes/records';
import { isCutShort, timedRequest } from '@/utils/probes/request';

const TIMEOUT_MS = 5_000;
const HEADERS = { ...PROBE_HEADERS, Range: 'bytes=0-0' };

export interface GvsArmResult {
  gvsStatus: 'ok' | 'http_403' | 'stream_protection_required' | 'timeout' | 'fetch_error';
  gvsHttpCode?: number;
  gvsElapsedMs: number;
}

function isOnVideoCdn(address: URL | null): address is URL {
  return address !== null && /^https?:$/.test(address.protocol) && `.${address.host}`.endsWith(`.${VIDEO_CDN_DOMAIN}`);
}

/** The first stream of a player's answer that lies on the video CDN. The answer may send the app nowhere else. */
export function extractGvsSegmentUrl(answer: unknown): string | null {
  const { adaptiveFormats, formats } = asRecord(asRecord(answer)?.['streamingData']) ?? {};
  for (const stream of [...asList(adaptiveFormats), ...asList(formats)]) {
    const address = parseUrl(asRecord(stream)?.['url']);
    // As parsed, so that the transport cannot read another host in it than the one that was checked.
    if (isOnVideoCdn(address)) return address.href;
  }
  return null;
}

/** Whether the CDN serves what the player API handed out, by asking for one byte of it. */
export async function probeGvsSegmentArm(url: string, signal: AbortSignal): Promise<GvsArmResult> {
  const outcome = await timedRequest(url, { headers: HEADERS, signal, timeoutMs: TIMEOUT_MS }, ({ status }) => status);
  const gvsElapsedMs = outcome.elapsedMs;
  if (outcome.failed) return { gvsStatus: isCutShort(outcome.kind) ? 'timeout' : 'fetch_error', gvsElapsedMs };
  const answered = { gvsHttpCode: outcome.value, gvsElapsedMs };
  if (outcome.value === 200 || outcome.value === 206) return { gvsStatus: 'ok', ...answered };
  return { gvsStatus: outcome.value === 403 ? 'http_403' : 'stream_protection_required', ...answered };
}
