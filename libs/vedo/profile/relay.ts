import { asRecord, type JsonRecord } from '@/utils/common/check';
import { trimmed } from './config-values';
import { dialable, normalizePortNumber, normalizeWsPath } from './endpoint';

/** The relay before the node. A configuration that does not speak of one leaves it on. */
export function compactRelayConfig(config: JsonRecord) {
  const relay = asRecord(config.cdnRelay) ?? {};
  const isEnabled = relay.enabled !== false;
  const { domain, port, wsPort, wsPath } = {
    domain: relay.domain ?? config.cdnDomain,
    port: relay.port ?? config.cdnPort,
    wsPort: relay.wsPort ?? config.sk6WsPort ?? config.wsPort,
    wsPath: relay.wsPath ?? config.sk6WsPath ?? config.wsPath,
  };
  const cdnPort = normalizePortNumber(isEnabled ? port : null, 443);
  const cdnDomain = (isEnabled && dialable(domain, cdnPort)) || undefined;
  const relayOnly = config.relayOnly === true || relay.relayOnly === true;
  const originHidden = config.originHidden === true || relay.originHidden === true;
  const allowDirect = config.allowDirect !== false && relay.allowDirect !== false;
  return {
    cdnDomain,
    wsToken: cdnDomain && trimmed(relay.wsToken),
    cdnPort,
    sk6WsPort: normalizePortNumber(isEnabled ? wsPort : null, 80),
    sk6WsPath: normalizeWsPath(isEnabled ? wsPath : null),
    relayOnly,
    originHidden,
    allowDirect,
    suppressDirectSk6: relayOnly || originHidden || !allowDirect,
    hasSk6Ws: isEnabled && (cdnDomain !== undefined || Boolean(wsPort)),
  };
}
