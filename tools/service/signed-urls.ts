import { createHmac, randomBytes } from 'node:crypto';
import { PROBE_VIDEO_ID, VIDEO_EDGE_HOSTS } from '@/settings/content-probe';
import type { SignedIn } from './callers';
import { success, type Routes, type ServiceRequest } from './exchange';
import { HOUR, isoTime, MINUTE, SECOND, type World } from './world';

const URL_LIFE_MS = 6 * HOUR;
/** The backend mints a new pool this often. */
const GENERATION_MS = 10 * MINUTE;
const ITAG = 18;
/** One for all services of a process: the app keeps a pool for longer than a test keeps its service. */
const KEY = randomBytes(32);

function seal(host: string, query: URLSearchParams): string {
  const signed = [host, ...['id', 'itag', 'expire'].map((name) => query.get(name))];
  return createHmac('sha256', KEY).update(signed.join(' ')).digest('base64url');
}

/** Signs playback URLs as the video CDN would, and hands a signed-in caller a pool of them. */
export function createSignedUrls({ now }: World, signedIn: SignedIn) {
  /** A URL of this edge that plays until six hours after `mintedAt`. */
  function sign(host: string, mintedAt = now()): string {
    const expire = String(Math.floor((mintedAt + URL_LIFE_MS) / SECOND));
    const itag = String(ITAG);
    const query = new URLSearchParams({ expire, ip: '192.0.2.1', id: PROBE_VIDEO_ID, itag, c: 'ANDROID' });
    return `https://${host}/videoplayback?${query}&sig=${seal(host, query)}`;
  }

  function isSigned({ host, query }: ServiceRequest): boolean {
    return query.get('sig') === seal(host, query) && Number(query.get('expire')) * SECOND > now();
  }

  const routes: Routes = {
    'GET /api/client/probe-signed-urls': signedIn(() => {
      const askedAt = now();
      const ageMs = askedAt % GENERATION_MS;
      const mintedAt = askedAt - ageMs;
      const urls = VIDEO_EDGE_HOSTS.map((host) => ({
        url: sign(host, mintedAt),
        host,
        expires_at: isoTime(mintedAt + URL_LIFE_MS),
        generated_at: isoTime(mintedAt),
        video_id: PROBE_VIDEO_ID,
        itag: ITAG,
      }));
      return success({ urls, pool_size: urls.length, pool_age_seconds: Math.floor(ageMs / SECOND) });
    }),
  };

  return { routes, sign, isSigned };
}
