import { fired } from '@/tests/fixtures/fired-markers';
import {
  AMNEZIAWG,
  ANYTLS,
  HYSTERIA2,
  NODE_IP,
  REALITY,
  ticketWith,
  tier,
  TROJAN,
  VLESS,
  worker,
} from '@/tests/fixtures/node-configs';
import { startSimulatedEngine } from '@/tests/platform/simulated-engine';
import type { JsonRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { isCellularNetwork, isWifiNetwork } from '@/utils/network-state';
import { recordOutboundFailure, resetOnNetworkChange } from '@/utils/outbound-ban-list';
import { triggerAutoProtocolSwitch } from '@/utils/protocol-switch';
import { recordSlowProxySample, resetSlowProxyDropListOnNetworkChange } from '@/utils/slow-proxy-drop-list';
import { getLastCarrierSnapshot } from '@/utils/telemetry/carrier';
import { replaceProfileToken } from '@/utils/tunnel/profile-token';
import { buildInProcessFullProfile, buildInProcessVlessPoolProfile } from '.';
import { vedo, VEdo } from '..';
import { SrsEmbeddedPrepareError, warmSrsCacheDir, type NodeRequestInput } from '../profile';
import type { EngineConfig } from './document';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));
jest.mock('@/utils/fire-marker');
jest.mock('@/utils/network-state');
jest.mock('@/utils/telemetry/carrier');

const SOURCES = { clock: { now: () => 1_000_999 }, random: () => 0 };
const TOKEN = ticketWith({ userId: 1 });
const CDN = { cdnDomain: 'cdn.example.com' };
const RICH = {
  ...CDN,
  anytls: ANYTLS,
  backupDomains: ['one.example.com', 'two.example.com'],
  protocols: [TROJAN, REALITY, REALITY, REALITY, HYSTERIA2],
};
const REALITIES = 'reality-2 reality-3 reality-4';
const PATHS = 'sk6-anytls sk6-anytls-bk-1 sk6-anytls-bk-2';
const ALL = `${REALITIES} hy2-5 ${PATHS} sk6-direct sk6-ws-cdn trojan-1`;
const ON_CELLULAR = 'reality-2 reality-3 hy2-5 sk6-anytls sk6-anytls-bk-1';

const build = (config: JsonRecord, input: Partial<NodeRequestInput> = {}) =>
  buildInProcessFullProfile(
    { lineIP: NODE_IP, port: 8443, token: TOKEN, nodeConfigJson: JSON.stringify(config), ...input },
    SOURCES,
  );
const outbound = (profile: EngineConfig, tag: string) => profile.outbounds.find((one) => one.tag === tag);
const members = (profile: EngineConfig, group = 'proxy') => (outbound(profile, group)?.outbounds as string[]).join(' ');
const allTags = ({ outbounds }: EngineConfig) => outbounds.map(({ tag }) => tag).join(' ');
const lastResort = (tag: string) => ({ type: 'sk6', tag, priority: 'last-resort' });

function onNetwork(type: string): void {
  jest.mocked(isCellularNetwork).mockReturnValue(type === 'cellular');
  jest.mocked(isWifiNetwork).mockReturnValue(type === 'wifi');
}

function onCarrier(carrierSlug: string): void {
  jest
    .mocked(getLastCarrierSnapshot)
    .mockReturnValue({ at: 0, info: { platform: 'android', queriedAt: 0, carrierSlug } });
}

let beforeWarming: unknown;

beforeAll(async () => {
  startSimulatedEngine();
  beforeWarming = await (async () => build({}))().catch((error: unknown) => error);
  await warmSrsCacheDir();
});

beforeEach(() => {
  jest.clearAllMocks();
  onNetwork('wifi');
  onCarrier('');
});

test('nothing is built before the rule sets are in place', () => {
  expect(beforeWarming).toBeInstanceOf(SrsEmbeddedPrepareError);
});

test.each([
  ['a token of another kind', {}, { token: 'abc' }, 'missing connect-ticket profile session'],
  [
    'a hidden origin without a relay',
    { cdnRelay: { enabled: false, domain: 'cdn.example.com', allowDirect: false } },
    {},
    'requires CDN relay domain',
  ],
  ['a VLESS node without a uuid', { wsHost: 'a.example.com' }, { nodeType: 'vless' }, 'invalid vless node config'],
  [
    'a VLESS node on the worker platform',
    { ...VLESS, sni: 'a.workers.dev' },
    { nodeType: 'vless' },
    'no backup-domain',
  ],
])('%s is refused', (_, config, input, message) => {
  expect(() => build(config, input)).toThrow(message);
});

describe('the pool of a node', () => {
  test.each([
    ['by default', 'wifi', {}, ALL],
    [
      'by its own order',
      'wifi',
      { fallbackPriority: ['x', 'trojan', 'sk6'] },
      `trojan-1 sk6-direct sk6-ws-cdn ${REALITIES} ${PATHS} hy2-5`,
    ],
    ['on cellular', 'cellular', {}, ON_CELLULAR],
    ['on Wi-Fi that counts as mainland', 'wifi', { treatAsCn: true }, ON_CELLULAR],
    ['on another network that counts as mainland', 'ethernet', { treatAsCn: true }, ALL],
    ['on cellular with an empty drop list', 'cellular', { cellularDropList: [] }, ALL],
    [
      'on cellular without its first path',
      'cellular',
      { cellularDropList: [' ANYTLS-p1'] },
      `${REALITIES} hy2-5 sk6-direct sk6-ws-cdn trojan-1`,
    ],
    [
      'with disabled legs',
      'wifi',
      { disableSubOutbounds: ['reality-1', 'hysteria2', 'anytls-p2', 'sk6-direct', 'x'] },
      'reality-3 reality-4 sk6-anytls sk6-anytls-bk-2 sk6-ws-cdn trojan-1',
    ],
    [
      'with a direct leg that nothing could replace',
      'wifi',
      { cdnDomain: null, disableSubOutbounds: ['sk6-direct'] },
      ALL.replace(' sk6-ws-cdn', ''),
    ],
    [
      'with a WebSocket port and no relay',
      'wifi',
      { cdnDomain: null, wsPort: 8080 },
      ALL.replace('sk6-ws-cdn', 'sk6-ws'),
    ],
    ['behind its relay', 'wifi', { relayOnly: true }, ALL.replace(' sk6-direct', '')],
    [
      'with unpublished and incomplete legs',
      'wifi',
      {
        protocols: [
          { ...HYSTERIA2, productionVisible: false },
          { ...REALITY, short_id: '' },
        ],
      },
      `${PATHS} sk6-direct sk6-ws-cdn`,
    ],
  ])('%s', (_, network, config, pool) => {
    onNetwork(network);
    expect(members(build({ ...RICH, ...config }))).toBe(pool);
  });

  test('leaves out what has lately failed or been slow', async () => {
    await recordOutboundFailure('sk6-direct', 1);
    await recordOutboundFailure('vless-reality', 1);
    recordSlowProxySample('trojan', 9_000, 5_000, 1);
    const pool = members(build(RICH));
    await resetOnNetworkChange();
    resetSlowProxyDropListOnNetworkChange();
    expect(pool).toBe(`${REALITIES} hy2-5 ${PATHS} sk6-ws-cdn`);
  });

  test('follows the ticket: its plan, its keys, and the protocol that its user was switched to', async () => {
    const config = { ...CDN, protocols: [REALITY, AMNEZIAWG], fallbackPriority: ['sk6'] };
    const poolFor = (claims: JsonRecord) => members(build(config, { token: ticketWith(claims) }));
    await triggerAutoProtocolSwitch({ userId: 2, currentNodeId: 1, reason: 'test', canAccessVless: true });
    expect(poolFor({ userId: 1 })).toBe('sk6-direct sk6-ws-cdn reality-1');
    expect(poolFor({ userId: 2 })).toBe('reality-1 sk6-ws-cdn');
    expect(poolFor({ canAccessVless: false, awPrivateKey: 'k', awLocalAddresses: ['10.8.0.2/32'] })).toBe(
      'sk6-direct sk6-ws-cdn awg-1',
    );
  });

  test.each([
    [[0, 1], 'sk6-anytls sk6-anytls-altport-1 sk6-ws-cdn'],
    [[1, 0], 'sk6-anytls sk6-direct sk6-ws-cdn'],
  ])('follows the experiments on cellular, with the weights %p', (weights, pool) => {
    onNetwork('cellular');
    const experiments = ['CELL_DIRECT', 'ANYTLS_ALTPORTS'].map((name) => ({
      id: `EXP_${name}_2026H1`,
      variants: ['control', 'on'],
      weights,
    }));
    const anytls = { ...ANYTLS, alternativePorts: [2087, 'x', '2083'] };
    expect(members(build({ ...CDN, anytls, experiments, cellularDropList: [] }))).toBe(pool);
  });
});

describe('disabled and last-resort legs', () => {
  const every = ['sk6-direct', 'sk6-ws-cdn', 'sk6-anytls', 'sk6-shadowtls'];
  const WITH_ANYTLS = { ...CDN, anytls: ANYTLS };

  test.each([
    [
      'all disabled: AnyTLS comes back',
      { ...WITH_ANYTLS, disableSubOutbounds: every },
      'proxy anytls-out direct',
      { detour: 'anytls-out' },
    ],
    [
      'all disabled: else the WebSocket leg',
      { ...CDN, disableSubOutbounds: every },
      'proxy direct',
      { protocol: 'sk6-ws' },
    ],
    [
      'all last resorts: AnyTLS comes back',
      { ...WITH_ANYTLS, protocols: every.map(lastResort) },
      'proxy anytls-out sk6-direct sk6-ws-cdn direct',
      { detour: 'anytls-out' },
    ],
    [
      'the only leg is a last resort',
      { protocols: [lastResort('sk6-direct'), { ...TROJAN, priority: 'last-resort' }] },
      'proxy trojan-2 direct',
      { type: 'sk6' },
    ],
    [
      'a last resort keeps its transport',
      { ...WITH_ANYTLS, backupDomains: ['one.example.com'], protocols: [...every.map(lastResort), TROJAN] },
      'proxy anytls-out sk6-direct sk6-ws-cdn sk6-anytls direct',
      { type: 'trojan' },
    ],
  ])('%s', (_, config, tags, proxy) => {
    const profile = build(config);
    expect(allTags(profile)).toBe(tags);
    expect(outbound(profile, 'proxy')).toMatchObject(proxy);
  });
});

describe('the egress pool', () => {
  const seeded = (...tiers: JsonRecord[]) => ({ googleEgressTiers: { schemaVersion: 1, tiers } });

  test.each([
    [
      'bo-seed',
      seeded(tier('trojan', 4), tier('vless-fb'), tier('reality'), tier('reality'), tier('hysteria2', 5)),
      'trojan-ge-4 reality-ge-x reality-ge-x-2 hysteria2-ge-5',
      [],
    ],
    ['partial-bo-seed-augmented', seeded(tier('reality', 4)), 'trojan-ge-x reality-ge-4', ['hysteria2']],
    ['fallback-hardcoded', {}, 'trojan-ge-x reality-ge-x', []],
  ])('from the source %s', (source, config, tiers, augmentDroppedKinds) => {
    const profile = build({ protocols: [TROJAN, TROJAN, REALITY], ...config }, { vlessWorkers: [worker()] });
    expect(members(profile, 'google-egress')).toBe(`${tiers} vless-fb-w1-ge`);
    expect(fired('sprint27-2.0.31-a9-google-egress-pool-built')).toMatchObject([{ source, augmentDroppedKinds }]);
  });

  test('is not made of protocols alone, and keeps a mainland carrier off the anycast ranges', () => {
    expect(JSON.stringify(build(RICH))).not.toContain('google-egress');
    const vlessWorkers = [worker({}, '104.16.0.1'), worker()];
    expect(members(build({}, { vlessWorkers }), 'google-egress')).toBe('vless-fb-w1-ge vless-fb-w2-ge');
    onCarrier('cn-unicom');
    expect(outbound(build({}, { vlessWorkers }), 'google-egress')).toMatchObject({ server: '203.0.113.50' });
    expect(vedo.getActiveCarrierSlug()).toBe('cn-unicom');
  });
});

describe('the document', () => {
  test('a relay-only node is reached through its CDN, and its own address stays inside the tunnel', () => {
    const relay = { domain: 'cdn.example.com', port: 2053, wsPath: 'ws', relayOnly: true };
    const profile = build({
      cdnRelay: relay,
      protocols: [TROJAN],
      urltestConfig: { toleranceMs: 1, interval_ms: 1e9 },
    });
    expect(profile.inbounds[0]?.route_exclude_address).toEqual(['223.5.5.5/32', '203.0.113.8/32']);
    expect(profile.outbounds.slice(0, 2)).toMatchObject([
      {
        priority_tags: { 'sk6-ws-cdn': 10, 'trojan-1': 20 },
        tolerance: 50,
        interval: '300000ms',
        idle_timeout: '300s',
      },
      {
        server_port: 2053,
        token: TOKEN,
        expired: 4_600,
        ws_url: 'ws://cdn.example.com:2053/ws',
        tls: { record_fragment: true },
      },
    ]);
  });

  test('a local node gets its direct leg alone, whatever it says of a relay', () => {
    const profile = build({ ...RICH, cdnDomain: null, relayOnly: true }, { lineIP: 'localhost' });
    expect(profile.outbounds).toMatchObject([{ tag: 'proxy', server: 'localhost' }, { tag: 'direct' }]);
  });

  test.each([
    [{}, 'dns_doh_cloudflare'],
    [{ dnsProviders: { disabled: ['cloudflare'] } }, 'dns_doh_google'],
    [
      {
        dnsTransports: [
          { type: 'tls', server: 'a' },
          { type: 'quic', server: 'b', tag: 'local' },
        ],
        dnsTransportOrder: ' DoQ-first',
      },
      'local-2',
    ],
    [{ odoh: { enabled: true, proxyUrl: 'https://a.test', targetUrl: 'https://b.test' } }, 'dns_odoh'],
  ])('with %j names are resolved by %s', (config, tag) => {
    const { dns } = build(config);
    expect(dns.servers.find((server) => server.tag === dns.final)).toMatchObject({ tag, detour: 'proxy' });
  });

  test.each([
    ['cn-mobile', {}, true],
    ['cn-mobile', { carrierCmDnsOverride: false }, false],
    ['abroad', {}, false],
  ])('on the carrier %s with %j the override and the blocklist hold: %p', (slug, config, holds) => {
    onCarrier(slug);
    const { dns, route } = build({
      carrierDohBlocklist: { 'cn-mobile': ['198.51.100.0/24'], _ports: [853.7] },
      ...config,
    });
    expect(dns.rules.some((rule) => 'domain_suffix' in rule)).toBe(holds);
    expect(route.rules.filter(({ ip_cidr }) => ip_cidr)).toEqual(
      holds ? [{ ip_cidr: ['198.51.100.0/24'], port: [853], action: 'reject' }] : [],
    );
  });
});

describe('VLESS', () => {
  const preferredIPs = [
    { address: '203.0.113.60', port: 443 },
    { address: '10.0.0.1', port: 443 },
    { address: '203.0.113.60', port: 2053 },
  ];

  test('a node has a leg for each endpoint and backup domain, and needs no ticket', () => {
    const config = { ...VLESS, wsHost: 'a.workers.dev', preferredIPs, backupDomains: ['cdn.example.com'] };
    const profile = build(config, { nodeType: 'vless', token: '' });
    expect(members(profile)).toBe('vless-fb-n1 vless-fb-n2 vless-fb-b-cdn-203.0.113.60 vless-fb-b-cdn-203.0.113.60-2');
    expect(JSON.stringify(profile)).not.toContain('workers.dev');
    expect(allTags(build(VLESS, { nodeType: 'vless' }))).toBe('proxy direct');
  });

  test('a pool numbers its legs across the usable workers, and takes the highest rate limit of all', () => {
    const workers = [
      worker({ rateLimitMbps: 20 }),
      worker({ uuid: '', rateLimitMbps: 50 }),
      worker({ backupDomains: ['b.example.com'] }),
    ];
    const profile = buildInProcessVlessPoolProfile(workers, preferredIPs.slice(0, 1));
    expect(members(profile)).toBe('vless-fb-p1 vless-fb-p2 vless-fb-p3');
    expect(outbound(profile, 'vless-fb-p3')).toMatchObject({
      server: '203.0.113.60',
      tls: { server_name: 'b.example.com' },
      transport: { headers: { Host: 'b.example.com' } },
    });
    expect(profile.inbounds[0]?.write_limit_mbps).toBe(50);
    expect(() => buildInProcessVlessPoolProfile(workers.slice(1, 2))).toThrow('empty vless worker profile');
  });
});

describe('in the engine', () => {
  afterEach(() => jest.useRealTimers());

  test.each([
    ['a node', () => build(RICH)],
    ['a VLESS node', () => build({ ...VLESS, backupDomains: ['b.example.com'] }, { nodeType: 'vless' })],
    ['a pool', () => buildInProcessVlessPoolProfile([worker(), worker()])],
  ])('%s opens, and its legs are tested', async (_, make) => {
    jest.useFakeTimers();
    startSimulatedEngine();
    const session = new VEdo();
    const profile = make();
    await session.initialize();
    await session.setProfile(profile);
    await Promise.all([session.open(), jest.advanceTimersByTimeAsync(2_000)]);
    const lines = jest
      .mocked(logApp)
      .mock.calls.map(([, message]) => message)
      .join('\n');
    expect(session.getUrltestPoolSize()).toBe(members(profile).split(' ').length);
    expect(members(profile).split(' ')).toContain(/urltest selected ([\w.-]+)/.exec(lines)?.[1]);
    jest.clearAllTimers();
  });

  test('a new ticket reaches every sk6 leg', () => {
    const profile = build({ ...RICH, protocols: [lastResort('sk6-direct')] });
    const { outbounds } = replaceProfileToken(profile, 'vt_new') as EngineConfig;
    expect(outbounds.filter(({ type }) => type === 'sk6').map(({ token }) => token)).toEqual(Array(5).fill('vt_new'));
  });
});
