import { VLESS_BACKUP_TAG_PREFIX, VLESS_NODE_TAG_PREFIX, VLESS_POOL_TAG_PREFIX } from '@/settings/engine';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import type { NodeRequestInput } from '../../profile/envelope';
import { getSrsCacheDirSync } from '../../profile/srs';
import { carrierOptions, overrideLine } from '../carrier';
import {
  applyRouteExcludes,
  buildRoutingEngineConfig,
  genInboundConfig,
  routeExcludeAddressesForDns,
  vlessDnsConfig,
  type EngineConfig,
} from '../document';
import { serversOf, withOwnTags, type Outbound } from '../outbound';
import { SYSTEM_SOURCES, type Random } from '../sources';
import {
  candidatesOf,
  prepareWorker,
  readVlessConfig,
  readWorkers,
  type PreparedWorker,
  type VlessConfig,
  type Worker,
} from './config';
import { backupWays, ownWays, vlessOutbound } from './outbound';

const NO_CUSTOM_DOMAIN = 'the worker-platform host has no backup-domain replacement';

interface Choices extends Pick<VlessConfig, 'rateLimitMbps' | 'urltestUrl'> {
  carrier: ReturnType<typeof carrierOptions>['options'];
}

function layOut(pool: readonly [Outbound, ...Outbound[]], choices: Choices, random: Random): EngineConfig {
  const { rateLimitMbps, urltestUrl, carrier } = choices;
  const dnsProxyServer = vlessDnsConfig();
  const excluded = [...serversOf(pool), ...routeExcludeAddressesForDns(dnsProxyServer)];
  const inbound = {
    ...applyRouteExcludes(genInboundConfig('tun0'), excluded),
    ...(rateLimitMbps > 0 && { write_limit_mbps: rateLimitMbps }),
  };
  const options = { ruleRouting: false, srsCacheDir: getSrsCacheDirSync(), urltestUrl, ...carrier };
  return buildRoutingEngineConfig(
    { dnsProxyServer, inbound, pool, options: { ...options, routePlatform: 'android' } },
    random,
  );
}

function prepareNode(node: Worker, overridePreferredIPs: unknown): PreparedWorker {
  const worker = prepareWorker(node, overridePreferredIPs);
  const { wsHost, sni, backupDomains } = node.config;
  if (!worker) {
    const lengths = { wsHostLen: wsHost.length, sniLen: sni.length, backupCount: backupDomains.length };
    logApp('warn', `[vless] ${NO_CUSTOM_DOMAIN}`, lengths);
    throw new Error(NO_CUSTOM_DOMAIN);
  }
  if (worker.replaced) {
    logApp('warn', '[vless] a backup custom domain replaced the worker-platform host', { reason: worker.reason });
  }
  logApp('info', '[vless] 生成 VLESS 配置', {
    serverIP: node.ip,
    preferredIPCount: candidatesOf(node, overridePreferredIPs).length,
    wsHost: worker.wsHost,
    backupDomainCount: backupDomains.length,
    platform: 'android',
  });
  return worker;
}

export function buildInProcessVlessNodeProfile(input: NodeRequestInput, { random } = SYSTEM_SOURCES): EngineConfig {
  const node = { ip: input.lineIP, port: input.port, config: readVlessConfig(input.nodeConfigJson) };
  const worker = prepareNode(node, input.overridePreferredIPs);
  const [first, ...more] = withOwnTags([
    ...ownWays(worker).map((way, at) => vlessOutbound(`${VLESS_NODE_TAG_PREFIX}${at + 1}`, way, random)),
    ...backupWays(worker).map((way) => {
      const tag = `${VLESS_BACKUP_TAG_PREFIX}${way.backupDomain.split('.')[0]}-${way.endpoint.address}`;
      return vlessOutbound(tag, way, random);
    }),
  ]);
  if (!worker.isUsable || !first)
    throw new Error('invalid vless node config: missing uuid/wsHost/sni or usable endpoint');

  const { carrierKillSwitch: boKillSwitch } = worker;
  const { decision, options: carrier } = carrierOptions(boKillSwitch, worker.carrierDohBlocklist);
  logApp('info', overrideLine(decision), { reason: decision.reason, boKillSwitch, path: 'p1-vless-single' });
  if (more.length === 0) fireMarker('phase18-fix-c-2-proxy-tag', { outboundCount: 1, previousTag: first.tag });
  return layOut([first, ...more], { ...worker, carrier }, random);
}

/** The worker as it is dialled; none, and a line in the log, when it cannot be. */
function preparePoolWorker(row: Worker, overridePreferredIPs: unknown): PreparedWorker[] {
  const worker = prepareWorker(row, overridePreferredIPs);
  if (worker?.isUsable) return [worker];
  const { ip: workerIp, port: workerPort, config } = row;
  if (!worker) {
    logApp('warn', `[vless-pool] ${NO_CUSTOM_DOMAIN}`, { workerIp, backupCount: config.backupDomains.length });
    return [];
  }
  const { uuid, wsHost, sni, endpoints } = worker;
  const data = { workerIp, workerPort, hasUuid: uuid !== '', wsHost, sni, connectIpCount: endpoints.length };
  logApp('warn', '[vless-pool] 忽略不完整的 Worker 候選', data);
  return [];
}

/** Also a worker that is skipped has its say. */
function poolChoices(configs: readonly VlessConfig[]): Choices {
  const blocklists = configs.map(({ carrierDohBlocklist }) => carrierDohBlocklist).filter((list) => list != null);
  const killSwitch = configs.every(({ carrierKillSwitch }) => carrierKillSwitch);
  return {
    rateLimitMbps: Math.max(...configs.map(({ rateLimitMbps }) => rateLimitMbps)),
    urltestUrl: configs.find(({ urltestUrl }) => urltestUrl)?.urltestUrl,
    carrier: carrierOptions(killSwitch, blocklists.at(-1)).options,
  };
}

/** The profile of a pool of VLESS workers {ip, port, config}. */
export function buildInProcessVlessPoolProfile(
  vlessWorkers: readonly unknown[],
  overridePreferredIPs?: readonly unknown[] | null,
  { random } = SYSTEM_SOURCES,
): EngineConfig {
  const rows = readWorkers(vlessWorkers);
  const outbounds = rows
    .flatMap((row) => preparePoolWorker(row, overridePreferredIPs))
    .flatMap((worker) => [...ownWays(worker), ...backupWays(worker)])
    .map((way, at) => vlessOutbound(`${VLESS_POOL_TAG_PREFIX}${at + 1}`, way, random));
  const counts = { workerCount: rows.length, outboundCount: outbounds.length };
  logApp('info', '[vless-pool] 生成多 Worker VLESS 配置', { ...counts, platform: 'android' });
  const [first, ...more] = outbounds;
  if (!first) throw new Error('empty vless worker profile');
  return layOut([first, ...more], poolChoices(rows.map(({ config }) => config)), random);
}
