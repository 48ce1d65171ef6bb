import {
  ANYTLS_OUTBOUND_TYPE,
  ANYTLS_TRANSPORT_TAG,
  SK6_ANYTLS_TAG,
  SK6_DIRECT_TAG,
  SK6_OUTBOUND_TYPE,
  SK6_WS_CDN_TAG,
  SK6_WS_PROTOCOL,
} from '@/settings/engine';
import type { JsonRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { whenTrue } from '../../profile/config-values';
import type { Outbound } from '../outbound';
import type { Random } from '../sources';
import { fingerprintFor, isSignalAllowedForProtocol, utls } from '../tls';
import { multiplex } from './multiplex';
import type { Node } from './user-choices';

/** Where the node's own server is, and the ticket that it takes. */
export interface Origin {
  lineIP: string;
  port: number;
  token: string;
  /** In seconds since the epoch. */
  expired: number;
}

/** A leg and the transport that it goes through. */
interface Chain {
  transport: Outbound;
  leg: Outbound;
}

const sk6Leg = (tag: string, { lineIP, port, token, expired }: Origin, more: JsonRecord): Outbound => ({
  type: SK6_OUTBOUND_TYPE,
  tag,
  server: lineIP,
  server_port: port,
  token,
  expired,
  tls: { enabled: false, insecure: false },
  multiplex: multiplex(),
  connect_timeout: '8s',
  ...more,
});

export const directLeg = (origin: Origin): Outbound => sk6Leg(SK6_DIRECT_TAG, origin, { multiplex: multiplex(16) });

function buildSk6WsUrl(host: string, port: number, defaultPort: number, path: string): string {
  return `ws://${host.includes(':') ? `[${host}]` : host}${port === defaultPort ? '' : `:${port}`}${path}`;
}

/** Through the CDN where the node has one, else straight to its WebSocket port, else none. */
export function webSocketLeg(origin: Origin, { relay, fingerprintMap }: Node, random: Random): Outbound | undefined {
  const { cdnDomain, cdnPort, sk6WsPort, sk6WsPath, hasSk6Ws, suppressDirectSk6 } = relay;
  const protocol = SK6_WS_PROTOCOL;
  if (cdnDomain) {
    return sk6Leg(SK6_WS_CDN_TAG, origin, {
      protocol,
      server: cdnDomain,
      server_port: cdnPort,
      tls: {
        enabled: true,
        insecure: false,
        server_name: cdnDomain,
        utls: utls(fingerprintFor('sk6-ws', fingerprintMap, random)),
        alpn: ['http/1.1'],
        record_fragment: whenTrue(isSignalAllowedForProtocol('record_fragment.tls', SK6_WS_CDN_TAG)),
      },
      tcp_fast_open: true,
      connect_timeout: '15s',
      ws_url: buildSk6WsUrl(cdnDomain, cdnPort, 443, sk6WsPath),
    });
  }
  if (suppressDirectSk6) return undefined;
  const { lineIP } = origin;
  if (!hasSk6Ws) {
    const message =
      '[cfg][fix-2370] sk6-only node 無 :80 server，跳過合成 sk6-ws fallback leg，依賴 invariant rescue 保 sk6-direct';
    logApp('info', message, { lineIP });
    return undefined;
  }
  const ws_url = buildSk6WsUrl(lineIP, sk6WsPort, 80, sk6WsPath);
  return sk6Leg(SK6_WS_PROTOCOL, origin, { protocol, server_port: sk6WsPort, ws_url });
}

/** The AnyTLS paths in their order: the node's own, one for each backup domain, one for each further port. */
export function anytlsChains(origin: Origin, node: Node, random: Random): Chain[] {
  const { anytls, alternativePortsTrial: trial } = node;
  if (!anytls) return [];
  const { domain, port, password, sni, ech, backupDomains } = anytls;
  const greeting = utls(fingerprintFor('anytls', node.fingerprintMap, random));
  const record_fragment = whenTrue(node.recordFragment?.applyToAnyTLS);

  function chain(suffix: string, server: string, server_port: number): Chain {
    const transport = {
      type: ANYTLS_OUTBOUND_TYPE,
      tag: ANYTLS_TRANSPORT_TAG + suffix,
      server,
      server_port,
      password,
      idle_session_check_interval: '30s',
      idle_session_timeout: '30m',
      min_idle_session: 0,
      tls: { enabled: true, server_name: sni ?? server, utls: greeting, ech, record_fragment },
    };
    return {
      transport,
      leg: sk6Leg(SK6_ANYTLS_TAG + suffix, origin, { detour: transport.tag, connect_timeout: '10s' }),
    };
  }

  logApp('info', '[cfg] AnyTLS 已啟用', { domain, port });
  if (backupDomains.length > 0) {
    logApp('info', '[cfg] AnyTLS backup hostnames 已啟用', { count: backupDomains.length, domains: backupDomains });
  }
  const altPorts = trial.isControl ? [] : anytls.alternativePorts;
  if (altPorts.length > 0) {
    const { experimentId, variant } = trial;
    logApp('info', '[cfg][exp] AnyTLS alternative ports 已啟用', { experimentId, variant, altPorts });
  }
  return [
    chain('', domain, port),
    ...backupDomains.map((backup, at) => chain(`-bk-${at + 1}`, backup, port)),
    ...altPorts.map((other, at) => chain(`-altport-${at + 1}`, domain, other)),
  ];
}
