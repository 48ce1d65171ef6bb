import { SK6_WS_CDN_TAG } from '@/settings/engine';
import { isPort, type JsonRecord } from '@/utils/common/check';
import { partsOf, trimmedOf, type AdaptationLog } from './fields';

/** The way through a content network. It takes host and TLS name from the domain, so both must equal it. */
export function cdnRelay(profile: JsonRecord, log: AdaptationLog): JsonRecord | null {
  const { params, token } = partsOf(profile);
  const { serverPort: port } = profile;
  const domain = trimmedOf(profile['server']);
  const names = { host: trimmedOf(params['host']), sni: trimmedOf(params['serverName']) };
  const [path, session] = [trimmedOf(params['path']), token.trim()];

  const missing = Object.entries({ domain, ...names, path, session }).flatMap(([name, value]) => (value ? [] : [name]));
  if (!isPort(port)) missing.push('port');
  if (path !== '' && !path.startsWith('/')) missing.push('path');
  const isOther = (name: string) => name.toLowerCase() !== domain.toLowerCase();
  const mismatched = Object.entries(names).flatMap(([name, value]) => (isOther(value) ? [name] : []));
  if (missing.length === 0 && mismatched.length === 0) return { domain, port, wsPath: path, wsToken: session };

  const why = missing.length > 0 ? `missing:${missing.join('+')}` : `mismatch:${mismatched.join('+')}`;
  log.droppedLegs.push(`${SK6_WS_CDN_TAG}(${why})`);
  return null;
}
