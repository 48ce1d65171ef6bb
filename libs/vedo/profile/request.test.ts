import { buildProfile } from '@/platform/simulated/profile';
import { native } from '@/tests/platform/native-modules';
import { logApp } from '@/utils/logger';
import { buildNodeProfile, buildVlessPoolProfile, requestNativeProfile } from '.';
import { buildIsolatedDiagnosticConfig, listAvailableDiagnosticProtocols, resolveBaseConfigToConfigObject } from '.';
import { createSrsDirectory } from './srs';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const buildEngineProfile = jest.fn(async (text: string): Promise<unknown> => buildProfile(text));
const getSrsCacheDir = jest.fn<Promise<unknown>, []>(async () => ' /cache/srs ');
const lastRequest = () => JSON.parse(buildEngineProfile.mock.lastCall?.[0] ?? '');

const nodeConfigJson = JSON.stringify({
  serverIP: ' 198.51.100.9 ',
  protocols: [
    { type: 'trojan', tag: 'trojan', port: 443, password: 'p', sni: 'node.example' },
    { type: 'vless-reality', tag: 'vless-reality', port: 443, uuid: 'u', public_key: 'k' },
  ],
  anytls: { enabled: true, domain: 'a.example', port: 443, password: 'p' },
});
const node = { lineIP: '203.0.113.7', port: 443, token: 'vt_ticket', nodeType: 'sk6', nodeConfigJson };

beforeEach(() => {
  jest.clearAllMocks();
  native.box = { getSrsCacheDir, buildEngineProfile };
});

describe('the directory of rule sets', () => {
  test('concurrent first reads share one, and none follows a success', async () => {
    const { warmSrsCacheDir, getSrsCacheDirSync } = createSrsDirectory();
    expect(getSrsCacheDirSync).toThrow(
      'SRS_EMBEDDED_PREPARE_FAILED: config build attempted before embedded SRS was ready',
    );
    getSrsCacheDir.mockResolvedValueOnce(' ');
    expect(await Promise.all([warmSrsCacheDir(), warmSrsCacheDir()])).toEqual(['/cache/srs', '/cache/srs']);
    await warmSrsCacheDir();
    expect(getSrsCacheDir).toHaveBeenCalledTimes(2);
    expect(logApp).toHaveBeenCalledWith('warn', expect.any(String), expect.objectContaining({ attempt: 1 }));
    expect(getSrsCacheDirSync()).toBe('/cache/srs');
  });

  test('two failures end an attempt, and the next call starts afresh', async () => {
    const { warmSrsCacheDir } = createSrsDirectory();
    const cause = new Error('disk full');
    getSrsCacheDir.mockRejectedValueOnce(new Error('busy')).mockRejectedValueOnce(cause);
    await expect(warmSrsCacheDir()).rejects.toMatchObject({
      name: 'SrsEmbeddedPrepareError',
      code: 'SRS_EMBEDDED_PREPARE_FAILED',
      message: 'SRS_EMBEDDED_PREPARE_FAILED: native extraction failed',
      cause,
    });
    expect(await warmSrsCacheDir()).toBe('/cache/srs');
    native.box = {};
    await expect(createSrsDirectory().warmSrsCacheDir()).rejects.toThrow('native getSrsCacheDir bridge unavailable');
  });
});

test("a node's request begins and ends as the builder expects, with the configured server", async () => {
  await buildNodeProfile(node);
  const keys = Object.keys(lastRequest());
  expect([keys.slice(0, 4), keys.at(-1)]).toEqual([['logLevel', 'kind', 'mode', 'lineIP'], 'srs']);
  expect(lastRequest()).toMatchObject({
    logLevel: 'warning',
    kind: 'android-native-profile-request-v1',
    mode: 'node',
    lineIP: '198.51.100.9',
    srs: '/cache/srs',
  });
  await buildNodeProfile({ ...node, nodeConfigJson: 'nonsense' });
  expect(lastRequest().lineIP).toBe(node.lineIP);
});

test('a pool is requested with its workers and endpoints', async () => {
  await buildVlessPoolProfile([{ ip: '8.8.8.8', port: 443, config: '{"uuid":"u"}' }]);
  expect(JSON.stringify(lastRequest())).toMatch(
    /^{"logLevel":"warning","kind":"[^"]+","mode":"vlessPool","workers":\[{"ip"/,
  );
  expect(lastRequest()).toMatchObject({ workers: [{ vc: { uuid: 'u' } }], overridePreferredIPs: [] });
});

test('the builder must answer with a profile; its failures pass through', async () => {
  for (const answer of [' ', null, {}]) {
    buildEngineProfile.mockResolvedValueOnce(answer);
    await expect(buildNodeProfile(node)).rejects.toThrow('Android native profile builder returned empty profile');
  }
  const refusal = new Error('refused');
  buildEngineProfile.mockRejectedValueOnce(refusal);
  await expect(buildNodeProfile(node)).rejects.toBe(refusal);
  native.box = {};
  await expect(requestNativeProfile({})).rejects.toThrow('Android native profile builder unavailable');
});

describe('one protocol on its own', () => {
  const nativeProfileBuilder = buildEngineProfile;
  const resolve = (base: unknown) => resolveBaseConfigToConfigObject(base, { nativeProfileBuilder });

  async function profileOf(input: object) {
    const resolved = await resolve(await buildNodeProfile({ ...node, ...input }));
    if (!resolved.ok) throw new Error(resolved.reason);
    return resolved.config;
  }

  test('the profile keeps the leg as its way out, with what it needs and nothing else', async () => {
    const config = await profileOf({ connectionMode: { mode: 'smart', liveSuffixes: [] } });
    expect(listAvailableDiagnosticProtocols(config)).toEqual(['sk6-direct', 'vless-reality', 'trojan']);
    const isolated = buildIsolatedDiagnosticConfig(config, 'vless-reality');
    expect(isolated).toMatchObject({
      ok: true,
      selectedOutboundTag: 'vless-reality',
      selectedOutboundType: 'vless',
      keptRuleSetTags: ['geosite-cn', 'geoip-cn'],
      config: { outbounds: [{ tag: 'proxy', uuid: 'u' }, { tag: 'direct' }], route: { final: 'proxy' } },
    });
    expect(buildIsolatedDiagnosticConfig(config, 'hysteria2')).toEqual({ ok: false, reason: 'no-matching-outbound' });
  });

  test('legs, rules, rule sets and resolvers of the removed egress go or turn to the tested leg', () => {
    const config = {
      dns: { servers: [{ tag: 'd', detour: 'google-egress' }, { tag: 'local' }], rules: [{ rule_set: 'ads' }] },
      outbounds: [
        { type: 'urltest', tag: 'proxy', outbounds: ['trojan'] },
        { type: 'urltest', tag: 'google-egress', outbounds: ['trojan-ge-1'] },
        { type: 'trojan', tag: 'trojan-ge-1' },
        { type: 'trojan', tag: 'trojan', detour: 'front' },
        { type: 'anytls', tag: 'front', detour: 'trojan' },
        { type: 'direct', tag: 'direct' },
      ],
      route: {
        rules: [
          { rule_set: ['google'], outbound: 'google-egress' },
          { type: 'logical', rules: [{ rule_set: ['cn'] }], outbound: 'direct' },
          { action: 'sniff' },
        ],
        rule_set: [{ tag: 'google' }, { tag: 'cn' }, { tag: 'ads' }],
      },
    };
    expect(buildIsolatedDiagnosticConfig(config, 'trojan')).toEqual({
      ok: true,
      selectedOutboundTag: 'trojan',
      selectedOutboundType: 'trojan',
      keptRuleSetTags: ['cn', 'ads'],
      droppedRuleSetTags: ['google'],
      config: {
        dns: { ...config.dns, servers: [{ tag: 'd', detour: 'proxy' }, { tag: 'local' }] },
        outbounds: [
          { type: 'trojan', tag: 'proxy', detour: 'front' },
          { type: 'anytls', tag: 'front', detour: 'trojan' },
          { type: 'direct', tag: 'direct' },
        ],
        route: { rules: config.route.rules.slice(1), rule_set: [{ tag: 'cn' }, { tag: 'ads' }], final: 'proxy' },
      },
    });
  });

  test('a base comes as a profile, its text, or a request for one', async () => {
    await buildNodeProfile(node);
    const request = buildEngineProfile.mock.lastCall?.[0] ?? '';
    const config = JSON.parse(buildProfile(request));
    for (const base of [config, JSON.stringify(config), request, JSON.parse(request)]) {
      expect(await resolve(base)).toEqual({ ok: true, config });
    }
    const reasons = ['nonsense', '{}', '[]', 7, '{"kind":"other"}'].map(async (base) => {
      const resolved = await resolve(base);
      return resolved.ok || resolved.reason;
    });
    expect(await Promise.all(reasons)).toEqual([
      'string-payload-unsupported',
      ...Array(3).fill('base-config-invalid'),
      'native-build-failed',
    ]);
    expect(listAvailableDiagnosticProtocols({})).toBeNull();
  });
});
