import { asRecord, type JsonRecord } from '@/utils/common/check';
import { trimmed } from './config-values';
import { dialable, normalizePortNumber, serverName } from './endpoint';

export function compactAnytlsConfig(config: JsonRecord) {
  const anytls = asRecord(config.anytls) ?? {};
  const port = normalizePortNumber(anytls.port, 0);
  const domain = dialable(anytls.domain, port);
  const password = trimmed(anytls.password);
  if (anytls.enabled !== true || !domain || !password) return undefined;

  const innerServer = trimmed(anytls.innerServer);
  const innerPort = normalizePortNumber(anytls.innerPort, 0);
  const innerToken = trimmed(anytls.innerToken);
  const inner = innerServer && innerPort && innerToken ? { innerServer, innerPort, innerToken } : {};
  return { domain, port, password, sni: serverName(anytls.sni) ?? undefined, ...inner };
}
