import { whenTrue } from '../../profile/config-values';
import { normalizeWsPath } from '../../profile/endpoint';
import type { PreferredEndpoint } from '../../profile/vless';
import type { Outbound } from '../outbound';
import type { Random } from '../sources';
import { fingerprintFor, utls } from '../tls';
import type { PreparedWorker } from './config';

/** One way to a worker: an address of its CDN, and the backup domain that is asked for there in place of its host. */
interface VlessWay {
  worker: PreparedWorker;
  endpoint: PreferredEndpoint;
  backupDomain?: string;
}

export const ownWays = (worker: PreparedWorker): VlessWay[] =>
  worker.endpoints.map((endpoint) => ({ worker, endpoint }));

export const backupWays = (worker: PreparedWorker): Required<VlessWay>[] =>
  worker.backupDomains.flatMap((backupDomain) => ownWays(worker).map((way) => ({ ...way, backupDomain })));

const vlessTlsConfig = (
  serverName: string,
  { ech, fingerprintMap, recordFragment }: PreparedWorker,
  random: Random,
) => ({
  enabled: true,
  server_name: serverName,
  insecure: false,
  utls: utls(fingerprintFor('vless', fingerprintMap, random)),
  alpn: ['http/1.1'],
  ech,
  record_fragment: whenTrue(recordFragment),
});

const vlessWsTransportConfig = (host: string, path: string) => ({
  type: 'ws',
  path: normalizeWsPath(path),
  headers: { Host: host },
  max_early_data: 2048,
  early_data_header_name: 'Sec-WebSocket-Protocol',
});

export function vlessOutbound(tag: string, { worker, endpoint, backupDomain }: VlessWay, random: Random): Outbound {
  const { uuid, sni, wsHost, wsPath } = worker;
  return {
    type: 'vless',
    tag,
    server: endpoint.address,
    server_port: endpoint.port,
    uuid,
    tls: vlessTlsConfig(backupDomain ?? (sni || wsHost), worker, random),
    // A CDN cannot route a request without a host.
    transport: vlessWsTransportConfig(backupDomain ?? (wsHost || sni), wsPath),
    tcp_fast_open: true,
    connect_timeout: '15s',
  };
}
