import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { compactProtocolConfigs, filterProtocolConfigsByPermission, normalizeProtocolAlpn } from './protocols';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const written = (leg: object) => JSON.stringify(compactProtocolConfigs([leg])[0]);

test('each kind of leg has its own members, in order', () => {
  const common = {
    port: '443',
    server: ' node.example ',
    sni: 'sni.example',
    password: ' p ',
    priority: ' last-resort ',
  };
  expect(written({ ...common, type: ' anytls ', tag: ' a ', alpn: 'h2' })).toBe(
    '{"type":"anytls","tag":"a","server":"node.example","port":443,"password":" p ",' +
      '"sni":"sni.example","priority":"last-resort"}',
  );
  expect(written({ type: 'trojan', port: 1, domain: 'node.example', alpn: 'h2', priority: 'first' })).toBe(
    '{"type":"trojan","tag":"proto","server":"node.example","port":1,"password":"","sni":"",' +
      '"alpn":["h2","http/1.1"]}',
  );
  const reality = { type: 'vless-reality', port: 443, uuid: ' u ', public_key: 'k', flow: ' f ', sni: '10.0.0.1' };
  const dest = { server: ' www.example.com ', port: 'x', type: 'with-ticket' };
  expect(written({ ...reality, dest })).toBe(
    '{"type":"vless-reality","tag":"proto","port":443,"uuid":" u ","sni":"","public_key":"k","short_id":"","flow":"f",' +
      '"dest":{"server":"www.example.com","type":"with-ticket"}}',
  );
  expect(written({ ...reality, dest: { server: '10.0.0.1', port: 443 } })).not.toContain('dest');
});

test('legs without a known type or a valid port are dropped, legs with a bad server keep the rest', () => {
  const legs = [
    { type: 'trojan', port: 443, server: '10.0.0.1', domain: 'ignored.example' },
    { type: 'trojan', port: 443, server: '127.0.0.1' },
    { type: 'trojan', port: 443, server: null, host: 'node.example' },
    { type: 'trojan', port: 0 },
    { type: 'trojan', port: 65_536 },
    { type: 'vless', port: 443 },
    { port: 443 },
    {},
    null,
    [],
  ];
  expect(compactProtocolConfigs(legs).map(({ server }) => server)).toEqual([undefined, '127.0.0.1', 'node.example']);
  expect(compactProtocolConfigs('trojan')).toEqual([]);
});

test('a Hysteria2 leg goes out only when published and obfuscated', () => {
  const leg = { type: 'hysteria2', port: 443, productionVisible: true, nodeId: 7 };
  const obfs = { type: 'salamander', password: ' secret ' };
  const full = {
    ...leg,
    obfs,
    alpn: 'h3',
    server_ports: [1, 2],
    up_mbps: 0,
    down_mbps: 50,
    productionProof: { at: 1 },
  };
  const legs = [
    { ...full, hop_interval: ' 30s ' },
    { ...leg, obfs: { ...obfs, password: ' ' } },
    { ...leg, obfs, productionVisible: 'true' },
  ];
  expect(JSON.stringify(compactProtocolConfigs(legs))).toBe(
    '[{"type":"hysteria2","tag":"proto","port":443,"password":"","sni":"","alpn":["h3"],' +
      '"obfs":{"type":"salamander","password":"secret"},"server_ports":[1,2],"hop_interval":"30s","down_mbps":50,' +
      '"productionVisible":true,"productionProof":{"at":1}}]',
  );
  expect(jest.mocked(fireMarker).mock.calls.map(([, ctx]) => ctx)).toEqual([
    { decision: 'include', reason: 'published', proof: 'present', node_id: 7 },
    { decision: 'exclude', reason: 'missing_salamander_obfs', proof: 'absent', node_id: 7 },
    { decision: 'exclude', reason: 'not_production_visible', proof: 'absent', node_id: 7 },
  ]);
  expect(written({ ...leg, obfs })).not.toContain('productionProof');
});

test.each([
  ['trojan', [' h2 ', '', 7], ['h2', 'http/1.1']],
  ['trojan', ['h2', 'h3'], ['h2', 'h3']],
  ['trojan', ' ', undefined],
  ['hysteria2', ['h3', 'H3-29'], ['h3', 'H3-29']],
  ['hysteria2', ['h3', 'h2'], undefined],
])('a %s leg that offers %j is given %j', (type, alpn, given) => {
  expect(normalizeProtocolAlpn(alpn, type)).toEqual(given);
});

test('a plan without VLESS loses those legs and leaves one warning', () => {
  const entries = [{ type: 'trojan', tag: 't' }, { type: ' vless-reality ', tag: 'r' }, { type: 'vless' }];
  const filter = (canAccessVless: boolean | null) =>
    filterProtocolConfigsByPermission(entries, { canAccessVless }, { nodeId: 7 });
  expect([filter(true), filter(null)]).toEqual([entries, entries]);
  expect(logApp).not.toHaveBeenCalled();
  expect(filter(false)).toEqual([entries[0]]);
  const data = { droppedCount: 2, droppedTags: ['r', '(no-tag)'], nodeId: 7 };
  expect(jest.mocked(logApp).mock.calls).toEqual([['warn', expect.any(String), expect.objectContaining(data)]]);
});
