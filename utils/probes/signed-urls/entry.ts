import { asFiniteNumber, asRecord, asText, parseUrl } from '@/utils/common/check';

/** A playback URL that the video CDN serves. Its signature is a secret: `url` goes into no log. */
export interface SignedUrlEntry {
  url: string;
  host: string;
  host_nameplate?: string;
  expires_at: string;
  generated_at: string;
  video_id: string;
  itag: number;
}

export interface SignedUrlPool {
  urls: SignedUrlEntry[];
  pool_size: number;
  pool_age_seconds: number | null;
}

function readEntry(value: unknown): SignedUrlEntry[] {
  const entry = asRecord(value);
  const url = asText(entry?.['url']);
  if (!entry || url === null) return [];
  const text = (field: string) => asText(entry[field]) ?? '';
  const nameplate = asText(entry['host_nameplate']);
  return [
    {
      url,
      host: text('host'),
      ...(nameplate !== null && { host_nameplate: nameplate }),
      expires_at: text('expires_at'),
      generated_at: text('generated_at'),
      video_id: text('video_id'),
      itag: asFiniteNumber(entry['itag']) ?? 0,
    },
  ];
}

/** The pool in the backend's data, without entries that name no URL; null when the data is no pool. */
export function readPool(data: unknown): SignedUrlPool | null {
  const { urls, pool_size, pool_age_seconds } = asRecord(data) ?? {};
  if (!Array.isArray(urls) || typeof pool_size !== 'number') return null;
  return { urls: urls.flatMap(readEntry), pool_size, pool_age_seconds: asFiniteNumber(pool_age_seconds) };
}

/** Of an address that does not parse, all but its parameters, where the signature is. */
export const loggableHostOf = (url: string) => parseUrl(url)?.host ?? url.replace(/[?&].*/s, '');

/** Which edge of its group a host of the video CDN is: "rr3" for "rr3---sn-…". */
function extractHostNameplate(host: string): string {
  return /^(rr\d+)---/.exec(host)?.[1] ?? 'unknown';
}

export function nameplateOf(entry: SignedUrlEntry): string {
  return entry.host_nameplate ?? extractHostNameplate(entry.host);
}

export function computeSignedUrlAgeSeconds(entry: SignedUrlEntry): number | null {
  const ageMs = Date.now() - Date.parse(entry.generated_at);
  return Number.isNaN(ageMs) ? null : Math.max(0, Math.floor(ageMs / 1000));
}
