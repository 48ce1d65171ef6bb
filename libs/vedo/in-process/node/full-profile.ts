import { MAIN_URLTEST_GROUP } from '@/settings/engine';
import { parseNodeConfig } from '../../profile/config-values';
import { parseGoogleEgressTiers } from '../../profile/egress-tiers';
import type { NodeRequestInput } from '../../profile/envelope';
import { getSrsCacheDirSync } from '../../profile/srs';
import { assertSk6ProfileToken } from '../../profile/token';
import { carrierOptions } from '../carrier';
import {
  applyRouteExcludes,
  buildRoutingEngineConfig,
  buildSimpleEngineConfig,
  genInboundConfig,
  routeExcludeAddressesForDns,
  vlessDnsConfig,
  type EngineConfig,
} from '../document';
import { completeEgressPool } from '../egress/pool';
import { buildGoogleEgressTierOutbounds } from '../egress/tiers';
import { buildGoogleEgressOutboundsFromWorkers } from '../egress/workers';
import { serversOf, tagsOf } from '../outbound';
import { SYSTEM_SOURCES, type BuildSources } from '../sources';
import { buildInProcessVlessNodeProfile } from '../vless/profiles';
import { decideDrops } from './drops';
import { buildLegs, chooseLegs } from './legs';
import { readNode } from './read-node';
import { createReport } from './report';
import { directLeg, webSocketLeg } from './sk6-legs';
import { forUser } from './user-choices';

const LOCAL_NODES = ['127.0.0.1', 'localhost'];
const TOKEN_LIFE_S = 3_600;

/** Checks the input and reads all that the later stages go by. */
function beginBuild(input: NodeRequestInput, { clock, random }: BuildSources) {
  const { lineIP, port } = input;
  const config = parseNodeConfig(input.nodeConfigJson);
  const workers = buildGoogleEgressOutboundsFromWorkers(input.vlessWorkers, input.overridePreferredIPs, random);
  const token = assertSk6ProfileToken(input.token);
  const report = createReport(input, config);
  const general = readNode(config, token);
  report.read(general);
  const node = forUser(general, token, clock.now());
  report.begun(node, token.length);

  const isLocal = LOCAL_NODES.includes(lineIP);
  if (node.relay.suppressDirectSk6 && !node.relay.cdnDomain && !isLocal) {
    throw new Error('relay-only/origin-hidden SK6 node requires CDN relay domain');
  }
  const origin = { lineIP, port, token, expired: Math.floor(clock.now() / 1000) + TOKEN_LIFE_S };
  const wsCdn = webSocketLeg(origin, node, random);
  report.mode(node, isLocal);
  return { config, node, origin, wsCdn, workers, isLocal, report, random };
}

type Build = ReturnType<typeof beginBuild>;

const localProfile = ({ origin }: Build): EngineConfig =>
  buildSimpleEngineConfig({
    dnsProxyServer: vlessDnsConfig(),
    inbound: genInboundConfig('tun0'),
    proxy: { ...directLeg(origin), tag: MAIN_URLTEST_GROUP },
    options: { srsCacheDir: getSrsCacheDirSync() },
  });

function decideCarrier({ config, report }: Build) {
  const killSwitch = config.carrierCmDnsOverride !== false;
  const carrier = carrierOptions(killSwitch, config.carrierDohBlocklist);
  report.carrier(carrier, killSwitch);
  return carrier.options;
}

function decideEgress({ config, node, workers }: Build, takenTags: readonly string[]) {
  const block = parseGoogleEgressTiers(config.googleEgressTiers);
  const seed = { tiers: buildGoogleEgressTierOutbounds(block), workers };
  return {
    googleEgressOutbounds: completeEgressPool(seed, node.protocols, takenTags),
    googleEgressCidrs: block?.cidrs,
  };
}

function routedProfile(build: Build): EngineConfig {
  const { node, origin, report, random } = build;
  const legs = buildLegs(origin, build.wsCdn, node, random);
  report.built(legs);
  const drops = decideDrops(node);
  const { pool, chained, lastResortOutbounds } = chooseLegs(legs, drops, node.fallbackPriority);
  const [first, ...more] = pool;
  if (!first) throw new Error('no usable anti-blocking fallback candidates');
  report.chosen(node, legs, drops, pool);

  const dnsProxyServer = vlessDnsConfig();
  const inbound = applyRouteExcludes(genInboundConfig('tun0'), [
    ...routeExcludeAddressesForDns(dnsProxyServer),
    ...(node.relay.suppressDirectSk6 ? [] : [origin.lineIP]),
    ...serversOf(legs.protocolOutbounds),
  ]);
  report.excluded(inbound.route_exclude_address);

  const options = {
    ...node.options,
    ...decideCarrier(build),
    ...decideEgress(build, tagsOf(legs.protocolOutbounds)),
    lastResortOutbounds,
    routePlatform: 'android' as const,
    srsCacheDir: getSrsCacheDirSync(),
  };
  return buildRoutingEngineConfig({ dnsProxyServer, inbound, pool: [first, ...more], chained, options }, random);
}

/** The profile of one node with all its legs. */
export function buildInProcessFullProfile(input: NodeRequestInput, sources = SYSTEM_SOURCES): EngineConfig {
  if (input.nodeType === 'vless') return buildInProcessVlessNodeProfile(input, sources);
  const build = beginBuild(input, sources);
  return build.isLocal ? localProfile(build) : routedProfile(build);
}
