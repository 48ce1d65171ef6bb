import { asRecord, parseJson, type JsonRecord } from '@/utils/common/check';
import { adaptMemberV3Ticket } from './adapt';

const session = (token = 'vt_token') => ({ profileSession: { token } });
const sni = { serverName: 'node.test' };
const DIRECT = { protocol: 'sk6-direct', server: '203.0.113.1', serverPort: 8443, ...session(' vt_direct ') };
const REALITY = {
  protocol: 'vless-reality',
  server: '203.0.113.1',
  serverPort: 443,
  auth: { uuid: 'u' },
  publicParams: { ...sni, publicKey: 'k', shortId: 's', flow: 'xtls-rprx-vision ' },
};
const TROJAN = { protocol: 'trojan', server: 'a.test', serverPort: 1, auth: { password: ' p ' }, publicParams: sni };
const HYSTERIA2 = {
  ...TROJAN,
  protocol: 'hysteria2',
  auth: { password: 'p', obfuscationPassword: ' o ' },
  publicParams: { ...sni, obfuscationType: 'salamander' },
  productionVisible: false,
};
const ANYTLS = { ...TROJAN, protocol: 'sk6-anytls', ...session(' vt_inner ') };
const CDN = {
  protocol: 'sk6-ws-cdn',
  server: 'cdn.test',
  serverPort: 443,
  publicParams: { host: 'CDN.test', serverName: 'cdn.test', path: '/ws' },
  ...session(' vt_ws '),
};
const trojanLeg = { type: 'trojan', tag: 'trojan', server: 'a.test', port: 1, password: ' p ', sni: 'node.test' };

function adapt(profiles: readonly JsonRecord[], nodeConfigJson: unknown = {}) {
  const { nodeConfigJson: text, ...adapted } = adaptMemberV3Ticket({ profiles, nodeConfigJson });
  return { ...adapted, config: asRecord(parseJson(text)) };
}

test('the direct profile is the base, and the first one stands in for it without a token', () => {
  const config = { urltestUrl: 'https://a.test', protocols: ['as it was'] };
  expect(adapt([CDN, DIRECT, { ...DIRECT, server: 'second.test' }], config)).toMatchObject({
    server: '203.0.113.1',
    serverPort: 8443,
    token: ' vt_direct ',
    hasSk6: true,
    config: { ...config, cdnRelay: { domain: 'cdn.test', port: 443, wsPath: '/ws', wsToken: 'vt_ws' } },
    notes: { protocols: ['sk6-ws-cdn', 'sk6-direct', 'sk6-direct'], droppedLegs: [], wsCdn: 'ticket' },
  });
  expect(adapt([TROJAN], 'no record')).toMatchObject({ server: 'a.test', token: '', hasSk6: false });
});

test.each([
  [[], 'MEMBER_V3_NO_PROFILES'],
  [['trojan'], 'MEMBER_V3_DIRECT_PROFILE_INCOMPLETE'],
  [[TROJAN, { ...DIRECT, profileSession: {} }], 'MEMBER_V3_DIRECT_PROFILE_INCOMPLETE'],
])('profiles %j are refused', (profiles, message) => {
  expect(() => adaptMemberV3Ticket({ profiles })).toThrow(message);
});

test('complete profiles become legs in a fixed order', () => {
  const alpn = ['h2 , http/1.1', 'h2', 5];
  const { config, notes } = adapt([HYSTERIA2, { ...TROJAN, publicParams: { ...sni, alpn } }, REALITY, DIRECT]);
  const reality = { type: 'vless-reality', tag: 'vless-reality', server: '203.0.113.1', port: 443, uuid: 'u' };
  expect(config?.['protocols']).toEqual([
    { ...reality, sni: 'node.test', public_key: 'k', short_id: 's', flow: 'xtls-rprx-vision' },
    { ...trojanLeg, alpn: ['h2', 'http/1.1'] },
    {
      ...trojanLeg,
      type: 'hysteria2',
      tag: 'hysteria2',
      password: 'p',
      obfs: { type: 'salamander', password: 'o' },
      productionVisible: false,
    },
  ]);
  expect(notes).toMatchObject({ alpn: ['trojan[2]=h2|http/1.1'], droppedLegs: [], realityFlow: 'allowed' });
});

test.each([
  [{ ...REALITY, publicParams: { flow: 'other' } }, ['vless-reality(flow:not-allowed)']],
  [{ ...REALITY, publicParams: {} }, ['vless-reality(flow:missing)']],
  [{ ...REALITY, auth: {}, serverPort: '443' }, ['vless-reality(missing:uuid+port)']],
  [{ ...TROJAN, auth: { password: ' ' }, publicParams: {} }, ['trojan(missing:password+sni)']],
  [{ ...HYSTERIA2, auth: {} }, ['hysteria2.obfs', 'hysteria2(missing:password)']],
  [{ ...CDN, publicParams: { ...CDN.publicParams, path: 'ws' }, serverPort: 0 }, ['sk6-ws-cdn(missing:port+path)']],
  [{ ...CDN, publicParams: {}, profileSession: {} }, ['sk6-ws-cdn(missing:host+sni+path+session)']],
  [{ ...CDN, server: 'other.test' }, ['sk6-ws-cdn(mismatch:host+sni)']],
  [{ protocol: 'sk6-anytls' }, ['sk6-anytls(missing:server+password+sni+port)']],
])('what lacks anything is left out: %j', (profile, droppedLegs) => {
  const { config, notes } = adapt([DIRECT, profile], { anytls: 1, cdnRelay: 2 });
  expect(notes['droppedLegs']).toEqual(droppedLegs);
  expect(config).toEqual({ anytls: 1, cdnRelay: 2 });
});

describe('a profile of the anytls transport', () => {
  const entry = { enabled: true, domain: 'a.test', port: 1, password: ' p ', sni: 'node.test' };
  const inner = { innerServer: '203.0.113.9', innerPort: 9, innerToken: 'vt_inner' };
  const withEndpoint = (server: string, serverPort: number) => ({ ...ANYTLS, innerEndpoint: { server, serverPort } });
  const anytlsLeg = { ...trojanLeg, type: 'anytls', tag: 'anytls' };
  const broken = 'sk6-anytls-composite(innerEndpoint:invalid)';
  const unrooted = 'sk6-anytls-composite(missing:innerEndpoint)';
  const replaced = 'nodeConfigJson.anytls(legacy-composite)';

  test.each([
    ['an inner endpoint', [DIRECT, withEndpoint(' 203.0.113.9 ', 9)], 'ticket:9', { ...entry, ...inner }, []],
    ['the direct session inside', [DIRECT, ANYTLS], 'sk6-direct:8443', entry, []],
    ['a broken endpoint', [DIRECT, withEndpoint('203.0.113.9', 0)], 'sk6-direct:8443', entry, [broken]],
    ['nothing inside', [TROJAN, ANYTLS], 'none', undefined, [unrooted, replaced]],
    ['no session', [DIRECT, { ...ANYTLS, ...session(' ') }], 'none', undefined, [replaced]],
  ])('with %s', (_, profiles, anytlsInner, anytls, droppedLegs) => {
    const { config, notes } = adapt(profiles, { anytls: 'of the node' });
    expect(notes).toMatchObject({ anytlsInner, droppedLegs, anytlsTopology: anytls ? 'composite' : 'standalone' });
    expect(config?.['anytls']).toEqual(anytls);
    const legs = config?.['protocols'] ?? [];
    expect(legs).toEqual(anytls ? [] : expect.arrayContaining([anytlsLeg]));
  });
});

test.each([
  [['sk6-direct', 'trojan', 'sk6-direct', 'constructor'], ['sk6', 'trojan'], ['constructor']],
  [['sk6-ws-cdn', 'sk6-anytls'], ['sk6-ws', 'anytls'], []],
  [['wireguard'], undefined, ['wireguard']],
])('the fallback order %j is put in the words of the engine', (fallbackPriority, expected, unmappedFallback) => {
  const { config, notes } = adapt([DIRECT], { fallbackPriority });
  expect(config?.['fallbackPriority']).toEqual(expected);
  const fallbackPrioritySource = expected ? 'nodeConfigJson' : 'default';
  expect(notes).toMatchObject({ unmappedFallback, fallbackPrioritySource, fallbackPriorityTopDiffers: true });
});
