import { readProfile } from '@/platform/simulated/loaded-profile';
import { DIAGNOSTIC_PROTOCOL_IDS, FALLBACK_GROUP_KEYS } from '@/settings/engine';
import * as pieces from '@/tests/fixtures/node-configs';
import { startSimulatedEngine } from '@/tests/platform/simulated-engine';
import { asRecord, errorMessage, isRecord } from '@/utils/common/check';
import { mulberry32 } from '@/utils/common/seeded-random';
import { logApp } from '@/utils/logger';
import { isCellularNetwork, isWifiNetwork } from '@/utils/network-state';
import { getLastCarrierSnapshot } from '@/utils/telemetry/carrier';
import { buildInProcessFullProfile, buildInProcessVlessPoolProfile } from '.';
import { buildIsolatedDiagnosticConfig, warmSrsCacheDir } from '../profile';
import type { EngineConfig } from './document';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));
jest.mock('@/utils/network-state');
jest.mock('@/utils/telemetry/carrier');

const SEEDS = 800;
const REFUSALS = [
  'missing connect-ticket profile session',
  'relay-only/origin-hidden SK6 node requires CDN relay domain',
  'no usable anti-blocking fallback candidates',
  'the worker-platform host has no backup-domain replacement',
  'invalid vless node config: missing uuid/wsHost/sni or usable endpoint',
  'empty vless worker profile',
];
const LEG_NAMES = [
  'sk6-direct',
  'sk6-ws-cdn',
  'sk6-anytls',
  'trojan',
  'hysteria2',
  'reality-1',
  'anytls-p1',
  'anytls-p2',
];
const WRONG_KINDS = [null, 7, -1.5, true, '', 'text', [], [null, 3], {}];
const DOMAINS = ['cdn.example.com', 'cdn.example.org', 'other.example.com', 'app.workers.dev', '10.0.0.1'];
const ADDRESSES = ['203.0.113.60', '104.16.0.1', '[2001:db8::1]', '10.0.0.1'];
/** Tags that, with a position after them, are those of other legs. */
const CLASHING_TAGS = ['anytls-out-bk', 'sk6-anytls-bk', 'reality-ge', 'sk6-direct', 'sk6-ws-cdn', 'sk6-anytls'];

function drawCase(seed: number) {
  const random = mulberry32(seed);
  const chance = (share: number) => random() < share;
  const pick = <T>(choices: readonly T[]) => choices[Math.floor(random() * choices.length)] as T;
  const several = <T>(draw: () => T) => Array.from({ length: pick([0, 1, 2, 4]) }, draw);
  const maybe = <T>(value: T, share = 0.5) => (chance(share) ? value : undefined);
  const names = () => several(() => pick(LEG_NAMES));
  const domains = () => several(() => pick(DOMAINS));
  const endpoints = () => several(() => ({ address: pick(ADDRESSES), port: pick([443, 2053]) }));

  function spoil(value: unknown): unknown {
    if (chance(0.03)) return pick(WRONG_KINDS);
    if (Array.isArray(value)) return value.map(spoil);
    return isRecord(value) ? Object.fromEntries(Object.entries(value).map(([key, one]) => [key, spoil(one)])) : value;
  }

  const vless = () => ({ ...pieces.VLESS, wsHost: pick(DOMAINS), backupDomains: domains(), preferredIPs: endpoints() });
  const protocol = () => ({
    ...pick([pieces.REALITY, pieces.TROJAN, pieces.HYSTERIA2, pieces.AMNEZIAWG]),
    ...(chance(0.4) && { tag: pick(CLASHING_TAGS) }),
    priority: maybe('last-resort', 0.4),
    serverNames: domains(),
  });
  const relay = { relayOnly: chance(0.25), wsPort: maybe(8080, 0.3) };
  const config = spoil({
    ...vless(),
    ...(chance(0.5)
      ? { ...relay, cdnDomain: maybe(pick(DOMAINS)) }
      : { cdnRelay: { ...relay, domain: pick(DOMAINS) } }),
    anytls: maybe({ ...pieces.ANYTLS, alternativePorts: [2083, '2087', 8443] }, 0.7),
    experiments: ['CELL_DIRECT', 'ANYTLS_ALTPORTS'].map((name) => ({
      id: `EXP_${name}_2026H1`,
      variants: ['control', 'on'],
    })),
    protocols: several(protocol),
    fallbackPriority: several(() => pick(FALLBACK_GROUP_KEYS)),
    disableSubOutbounds: names(),
    cellularDropList: maybe(names()),
    treatAsCn: chance(0.5),
    dnsTransports: several(() => ({ type: 'h3', server: 'dns.example.com', tag: pick(['dns_proxy', 'local', 'own']) })),
    dnsTransportOrder: pick(['random', 'doq-first']),
    odoh: maybe({ enabled: true, proxyUrl: 'https://relay.example.com', targetUrl: 'https://dns.example.com' }),
    carrierDohBlocklist: { 'cn-mobile': ['198.51.100.0/24'], _doh_fqdns: ['doh.example.com'] },
    googleEgressTiers: {
      schemaVersion: 1,
      tiers: several(() => pieces.tier(pick(['reality', 'trojan', 'hysteria2', 'vless-fb']), maybe(1))),
      cidrs: maybe({ url: 'https://rules.example.com', sha256: 'a'.repeat(64), version: '1' }),
    },
  });
  const keys = maybe({ awPrivateKey: `${pieces.SECRET}-own`, awLocalAddresses: ['10.8.0.2/32'], awPsk: pieces.SECRET });
  const input = {
    lineIP: pick([pieces.NODE_IP, pieces.NODE_IP, pieces.NODE_IP, 'node.example.com', '2001:db8::7', 'localhost']),
    port: 8443,
    token: chance(0.97) ? pieces.ticketWith({ userId: seed, canAccessVless: chance(0.8), ...keys }) : pieces.SECRET,
    nodeType: chance(0.2) ? 'vless' : 'sk6',
    nodeConfigJson: JSON.stringify(config),
    vlessWorkers: several(() => (chance(0.05) ? pick(WRONG_KINDS) : pieces.worker(asRecord(spoil(vless())) ?? {}))),
    overridePreferredIPs: maybe(endpoints(), 0.3),
  };
  const { relayOnly, cdnRelay } = asRecord(config) ?? {};
  const isRelayOnly = relayOnly === true || asRecord(cdnRelay)?.relayOnly === true;
  const [network, carrierSlug] = [pick(['wifi', 'cellular', 'other']), pick(['cn-mobile', 'abroad'])];
  return { input, isRelayOnly, network, carrierSlug, random };
}

/** The profile, once it has passed the engine's load, also cut down to each protocol; or nothing after a refusal. */
function loaded(build: () => EngineConfig): EngineConfig | undefined {
  let profile;
  try {
    profile = build();
  } catch (error) {
    expect(REFUSALS).toContain(errorMessage(error));
    return undefined;
  }
  const text = JSON.stringify(profile);
  readProfile(text);
  expect(profile.outbounds.find(({ tag }) => tag === 'proxy')?.type).not.toBe('direct');
  for (const protocol of Object.values(DIAGNOSTIC_PROTOCOL_IDS)) {
    const isolated = buildIsolatedDiagnosticConfig(profile, protocol);
    if (isolated.ok) readProfile(JSON.stringify(isolated.config));
  }
  return profile;
}

/** Answers which of the builders gave a profile. */
function play(seed: number): string[] {
  const { input, isRelayOnly, network, carrierSlug, random } = drawCase(seed);
  jest.mocked(logApp).mockClear();
  jest.mocked(isCellularNetwork).mockReturnValue(network === 'cellular');
  jest.mocked(isWifiNetwork).mockReturnValue(network === 'wifi');
  jest
    .mocked(getLastCarrierSnapshot)
    .mockReturnValue({ at: 0, info: { platform: 'android', queriedAt: 0, carrierSlug } });
  const before = JSON.stringify(input);
  const sources = { clock: { now: () => 0 }, random };

  const node = loaded(() => buildInProcessFullProfile(input, sources));
  const pool = loaded(() => buildInProcessVlessPoolProfile(input.vlessWorkers, input.overridePreferredIPs, sources));
  if (node && isRelayOnly && input.lineIP !== 'localhost') {
    // A leg that stands alone bears the group's tag, so it is known by what it dials.
    const straight = node.outbounds.filter(
      ({ type, server, detour }) => type === 'sk6' && server === input.lineIP && !detour,
    );
    expect(straight).toEqual([]);
  }
  expect(JSON.stringify(input)).toBe(before);
  expect(JSON.stringify(jest.mocked(logApp).mock.calls)).not.toMatch(new RegExp(`${pieces.SECRET}|fail-open`));
  return [...(node ? [input.nodeType] : []), ...(pool ? ['pool'] : [])];
}

test('whatever a node says, a builder refuses it by name or gives a profile that loads and logs no secret', async () => {
  startSimulatedEngine();
  await warmSrsCacheDir();
  const built = Array.from({ length: SEEDS }, (_, seed) => {
    try {
      return play(seed);
    } catch (error) {
      throw new Error(`seed ${seed}: ${errorMessage(error)}`, { cause: error });
    }
  }).flat();
  // Refusing everything would pass too.
  for (const kind of ['sk6', 'vless', 'pool']) expect(built.filter((one) => one === kind).length).toBeGreaterThan(80);
}, 60_000);
