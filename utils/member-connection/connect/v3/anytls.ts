import { SK6_ANYTLS_TAG } from '@/settings/engine';
import { isPort, type JsonRecord } from '@/utils/common/check';
import { partsOf, recordOf, trimmedOf, type AdaptationLog } from './fields';

interface AnytlsComposite {
  entry: JsonRecord;
  /** The port behind the transport, and whose it is. */
  inner: string;
}

/**
 * A transport with a session of its own inside: that of an inner endpoint, or else that of the
 * direct way into the node. Null when something for it is missing.
 */
export function anytlsComposite(
  profile: JsonRecord,
  directPort: number | null,
  log: AdaptationLog,
): AnytlsComposite | null {
  const { server: domain, port, auth, sni, token } = partsOf(profile);
  const innerToken = token.trim();
  if (innerToken === '') return null;

  const endpoint = recordOf(profile['innerEndpoint']);
  const innerServer = trimmedOf(endpoint['server']);
  const innerPort = endpoint['serverPort'];
  const hasInner = innerServer !== '' && isPort(innerPort);
  const inner = hasInner ? `ticket:${innerPort}` : directPort === null ? null : `sk6-direct:${directPort}`;
  const isBroken = !hasInner && Object.keys(endpoint).length > 0;
  if (isBroken) log.droppedLegs.push(`${SK6_ANYTLS_TAG}-composite(innerEndpoint:invalid)`);

  const password = auth['password'];
  const needed = Object.entries({ domain, password, sni });
  const missing = needed.flatMap(([name, value]) => (trimmedOf(value) ? [] : [name]));
  if (port === 0) missing.push('port');
  if (inner === null) missing.push('innerEndpoint');
  if (inner === null || missing.length > 0) {
    log.droppedLegs.push(`${SK6_ANYTLS_TAG}-composite(missing:${missing.join('+')})`);
    return null;
  }
  const entry = { enabled: true, domain, port, password, sni, ...(hasInner && { innerServer, innerPort, innerToken }) };
  return { entry, inner };
}
