import { compactUrltestConfig } from './urltest';

const written = (config: object) => JSON.stringify(compactUrltestConfig({ ...config }));
const tiers = (more: object = {}) => ({ schemaVersion: 1, tiers: [{ kind: 'trojan' }], ...more });

test('members are taken from the first usable name, in order', () => {
  const urltestConfig = {
    tolerance_ms: '50',
    toleranceMs: 70,
    intervalMs: '5000',
    idle_timeout_seconds: 300,
    interrupt_exist_connections: 'no',
    interruptExistConnections: false,
  };
  const googleEgressUrltest = { probeUrl: ' http://probe.example/x ', interrupt_exist_connections: true };
  expect(written({ urltestConfig, googleEgressUrltest })).toBe(
    '{"tolerance_ms":70,"idle_timeout_s":300,"interrupt_exist_connections":false,' +
      '"google_egress_probe_url":"http://probe.example/x","google_egress_interrupt_exist_connections":true}',
  );
});

test.each(['https://one.one.one.one/', 'https://WWW.Cloudflare.com', 'http://1.1.1.1/x', 'ftp://probe.example', 7])(
  'the egress is not probed with %s',
  (probeUrl) => {
    const googleEgressUrltest = { probeUrl, probe_url: 'https://probe.example/' };
    expect(compactUrltestConfig({ googleEgressUrltest })).toBeUndefined();
  },
);

test('nothing is built of tiers alone, but a suppressed route always shows', () => {
  expect(compactUrltestConfig({ googleEgressTiers: tiers(), urltestConfig: {} })).toBeUndefined();
  expect(compactUrltestConfig({}, true)).toEqual({ google_egress_route_suppressed: true });
});

test('a tier keeps its valid members, in order', () => {
  const outbound = {
    obfs: { type: ' ', password: ' p ' },
    server: ' node.example ',
    server_port: 443.9,
    uuid: ' ',
    password: ' p ',
    short_id: ' ',
  };
  const block = tiers({
    tiers: [
      null,
      { kind: 'unknown' },
      { kind: 'reality', nodeId: '7', weight: 2, outbound },
      { kind: 'trojan', outbound: {} },
    ],
    cidrs: { url: 'https://lists.example/a', sha256: 'AB'.repeat(32), version: ' 3 ' },
    tgRouteAudit: true,
    videoEscapeHatchAS61112: 'true',
  });
  expect(written({ urltestConfig: { tolerance_ms: 50 }, googleEgressTiers: block })).toBe(
    '{"tolerance_ms":50,"ge_tiers":{"tiers":[{"kind":"reality","weight":2,"outbound":{"server":"node.example",' +
      '"server_port":443,"password":" p ","short_id":"","obfs":{"password":" p "}}},{"kind":"trojan"}],' +
      `"schemaVersion":1,"cidrs":{"url":"https://lists.example/a","sha256":"${'ab'.repeat(32)}","version":"3"},` +
      '"tgRouteAudit":true}}',
  );
});

test.each([{ schemaVersion: '1' }, { tiers: {} }, { tiers: [{ kind: 'unknown' }] }])(
  '%j is no block of tiers',
  (more) => {
    expect(written({ urltestConfig: { tolerance_ms: 50 }, googleEgressTiers: tiers(more) })).toBe(
      '{"tolerance_ms":50}',
    );
  },
);

test('a list of ranges with a fault is left out', () => {
  const googleEgressTiers = tiers({ cidrs: { url: 'http://lists.example', sha256: 'ab'.repeat(32), version: '3' } });
  expect(written({ urltestConfig: { tolerance_ms: 50 }, googleEgressTiers })).not.toContain('cidrs');
});
