import { DEFAULT_FALLBACK_PRIORITY, DEFAULT_REJECT_QUIC_DOMAINS } from '@/settings/engine';
import { base64UrlEncode, utf8Encode } from '@/utils/common/codec';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { buildCompactNativeNodeRequest, joinsVideoRouteExperiment, type NodeRequestInput } from './envelope';
import { validateNativeEnvelope } from './envelope-schema';
import { fallbackToLegacy, normalizeFallbackPriority } from './fallback-order';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const node = { lineIP: '203.0.113.7', port: 443, token: 'vt_ticket', nodeType: 'sk6' };

/** The envelope as the native builder gets it. */
function build(config: object | string = {}, input: Partial<NodeRequestInput> = {}) {
  const nodeConfigJson = typeof config === 'string' ? config : JSON.stringify(config);
  return JSON.parse(JSON.stringify(buildCompactNativeNodeRequest({ ...node, nodeConfigJson, ...input })));
}

beforeEach(() => jest.clearAllMocks());

test.each(['{}', ' ', 'nonsense', '[1]'])('the configuration %j gives the defaults', (config) => {
  const envelope = build(config, { token: ' ', nodeType: null });
  expect(envelope).toEqual({
    lineIP: node.lineIP,
    port: 443,
    token: '',
    nodeType: '',
    fp: DEFAULT_FALLBACK_PRIORITY,
    relay: expect.objectContaining({ cdnPort: 443, hasSk6Ws: false }),
    ps: [],
    ds: [],
    da: {},
    fpm: {},
    vw: [],
    rqd: DEFAULT_REJECT_QUIC_DOMAINS,
    overridePreferredIPs: [],
  });
});

const full = {
  fallbackPriority: ['trojan', 'x', 'sk6', 'trojan'],
  urltestUrl: 'https://probe.example',
  anytls: { enabled: true, domain: 'a.example', port: 443, password: 'p' },
  aw: { enabled: true, publicKey: 'k', endpoint: 'w.example' },
  protocols: [{ type: 'trojan', port: 443 }],
  disableSubOutbounds: [' sk6-direct ', ''],
  urltestConfig: { tolerance_ms: 50 },
  odoh: { enabled: true, proxyUrl: 'https://p.example', targetUrl: 'https://t.example' },
  fingerprintMap: { trojan: 'ios' },
  recordFragment: { enabled: true, applyToTrojan: true },
  rejectQuicDomains: [' video.example ', ' '],
  googleEgressTiers: { schemaVersion: 1, tiers: [{ kind: 'trojan' }], vlessFbGooglevideoRouteExperiment: true },
  uuid: 'u',
};

test('the members come in the order in which the native builder reads them', () => {
  const connectionMode = { mode: 'smart' as const, liveSuffixes: ['live.example'] };
  const overridePreferredIPs = [{ address: ' as given ', port: 'x' }];
  const envelope = build(full, { connectionMode, overridePreferredIPs, dnsFinalLeg: 'dns_proxy_alt_2' });
  expect(Object.keys(envelope).join(' ')).toBe(
    'lineIP port token nodeType fp relay urltestUrl at aw ps ds ut da od fpm vw ' +
      'rf dfl rqd cm lsd flags overridePreferredIPs',
  );
  expect(envelope).toMatchObject({
    fp: ['trojan', 'sk6'],
    ds: ['sk6-direct'],
    rqd: ['video.example'],
    dfl: 'dns_proxy_alt_2',
    cm: 'smart',
    flags: { vlessFbGoogleVideoRouteExperiment: true },
    overridePreferredIPs,
  });
  const withoutTiers = { googleEgressTiers: { ...full.googleEgressTiers, tiers: [] } };
  expect(build(withoutTiers)).not.toHaveProperty('flags');
  const joins = [full, withoutTiers].map((config) => joinsVideoRouteExperiment({ nodeConfigJson: JSON.stringify(config) }));
  expect(joins).toEqual([true, false]);
});

test('a VLESS node has its own few members and any token', () => {
  const envelope = build(full, { nodeType: 'vless', token: ' other ' });
  expect(Object.keys(envelope).join(' ')).toBe('lineIP port token nodeType vc fpm rf overridePreferredIPs');
  expect(envelope).toMatchObject({ token: ' other ', vc: { uuid: 'u' } });
  expect(build(full, { nodeType: 'vless', token: null })).not.toHaveProperty('token');
  expect(build({}, { nodeType: 'VLESS' })).toHaveProperty('relay');
});

test('only a connect ticket may stand in the profile of any other node', () => {
  expect(build({}, { token: ' vt_ticket ' }).token).toBe('vt_ticket');
  expect(() => build({}, { token: 'eyJ.other' })).toThrow('missing connect-ticket profile session');
});

test("the plan in the ticket's claims decides which legs go out", () => {
  const claims = base64UrlEncode(utf8Encode(JSON.stringify({ canAccessVless: false })));
  const protocols = [
    { type: 'vless-reality', port: 443 },
    { type: 'trojan', port: 443 },
  ];
  expect(build({ protocols }, { token: `vt_h.${claims}.s` }).ps).toMatchObject([{ type: 'trojan' }]);
  expect(build({ protocols }).ps).toHaveLength(2);
});

test('a leg kind that the app no longer speaks is named in the log and left out', () => {
  expect(build({ shadowtls: { enabled: true } })).not.toHaveProperty('st');
  expect(logApp).toHaveBeenCalledWith('warn', expect.stringContaining('shadowtls'), expect.anything());
});

test.each([
  ['applied', { protocols: [{ tag: 'sk6' }, { tag: 'none' }], more: 1 }, ['sk6'], true],
  ['schema-invalid', { protocols: [{ tag: ' ' }] }, ['trojan'], true],
  ['absent', null, ['trojan'], true],
  ['feature-flag-off', { protocols: [{ tag: 'sk6' }] }, ['trojan'], false],
])('a plan that is "%s"', (reason, plan, order, consumesPlan) => {
  expect(fallbackToLegacy(plan, ['trojan'], normalizeFallbackPriority, consumesPlan).fp).toEqual(order);
  expect(jest.mocked(fireMarker).mock.calls).toEqual([['urltest-plan-consumer-fired', { reason }]]);
});

test('a mismatch with the schema is warned of without its values', () => {
  const warn = jest.spyOn(console, 'warn').mockReturnValue(undefined);
  for (const nodeType of ['sk6', 'vless']) {
    validateNativeEnvelope(
      buildCompactNativeNodeRequest({ ...node, nodeType, nodeConfigJson: JSON.stringify(full) }),
      true,
    );
  }
  expect(warn).not.toHaveBeenCalled();
  const broken = { ...build(full), port: 'vt_secret', st: {} };
  expect(validateNativeEnvelope(broken)).toBe(broken);
  expect(warn).not.toHaveBeenCalled();
  expect(validateNativeEnvelope(broken, true)).toBe(broken);
  expect(JSON.stringify(warn.mock.calls)).toContain('"errPaths":["port",');
  expect(JSON.stringify(warn.mock.calls)).not.toContain('vt_');
});
