import { native } from '@/tests/platform/native-modules';
import { logApp } from '@/utils/logger';
import { getCarrierInfo } from '@/utils/telemetry/carrier';
import { compactRecordFragmentConfig, parseRecordFragmentConfig } from './record-fragment';
import {
  compactAmneziawgConfig,
  compactAnytlsConfig,
  compactF1Config,
  compactFingerprintMap,
  compactOdohConfig,
  compactRelayConfig,
} from './small-records';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const plainRelay = {
  cdnPort: 443,
  sk6WsPort: 80,
  sk6WsPath: '/',
  relayOnly: false,
  originHidden: false,
  allowDirect: true,
  suppressDirectSk6: false,
  hasSk6Ws: false,
};

test.each([
  ['nothing', {}, {}],
  ['a top-level port', { wsPort: 8080 }, { sk6WsPort: 8080, hasSk6Ws: true }],
  ['an unusable port', { cdnRelay: { wsPort: 'x' }, wsPort: 8080 }, { hasSk6Ws: true }],
  [
    'a relay',
    { cdnRelay: { domain: ' r.example ', wsToken: ' t ' } },
    { cdnDomain: 'r.example', wsToken: 't', hasSk6Ws: true },
  ],
  ['a bad relay before a good one', { cdnRelay: { domain: 'localhost', wsToken: 't' }, cdnDomain: 'r.example' }, {}],
  [
    'a relay switched off',
    { cdnRelay: { enabled: false, domain: 'r.example', port: 8443, wsPort: 8080, wsPath: 'x' } },
    {},
  ],
  ['a text for a switch', { relayOnly: 'true', allowDirect: 0 }, {}],
  ['a hidden origin', { cdnRelay: { originHidden: true } }, { originHidden: true, suppressDirectSk6: true }],
  ['no direct way', { allowDirect: false }, { allowDirect: false, suppressDirectSk6: true }],
])('relay of a configuration with %s', (_, config, changes) => {
  expect(compactRelayConfig(config)).toEqual({ ...plainRelay, ...changes });
});

test('AnyTLS carries its inner hop whole or not at all', () => {
  const anytls = {
    enabled: true,
    domain: 'a.example',
    port: '443',
    password: ' p ',
    sni: 'localhost',
    innerServer: 's',
  };
  expect(compactAnytlsConfig({ anytls })).toEqual({ domain: 'a.example', port: 443, password: 'p' });
  const whole = { ...anytls, sni: 'sni.example', innerPort: 1, innerToken: ' t ' };
  expect(JSON.stringify(compactAnytlsConfig({ anytls: whole }))).toBe(
    '{"domain":"a.example","port":443,"password":"p","sni":"sni.example",' +
      '"innerServer":"s","innerPort":1,"innerToken":"t"}',
  );
  for (const fault of [{ enabled: 'true' }, { port: null }, { domain: '127.0.0.1' }, { password: ' ' }]) {
    expect(compactAnytlsConfig({ anytls: { ...anytls, ...fault } })).toBeUndefined();
  }
});

test.each([
  [{ mtu: 1279 }, { po: 51_820 }],
  [
    { mtu: 1500.9, port: 1, presharedKey: ' s ' },
    { po: 1, psk: 's', mtu: 1500 },
  ],
  [{ endpoint: 'localhost' }, undefined],
  [{ enabled: 1 }, undefined],
])('AmneziaWG with %j', (change, expected) => {
  const aw = { enabled: true, publicKey: ' k ', endpoint: 'w.example', ...change };
  expect(compactAmneziawgConfig({ aw })).toEqual(expected && { pk: 'k', ep: 'w.example', ...expected });
});

test('oblivious name resolution needs two https addresses', () => {
  const odoh = { enabled: true, proxyUrl: ' https://p.example ', targetUrl: 'https://t.example' };
  expect(compactOdohConfig({ odoh })).toEqual({ en: true, pu: 'https://p.example', tu: 'https://t.example' });
  expect(compactOdohConfig({ odoh: { ...odoh, proxyUrl: 'http://p.example' } })).toBeUndefined();
});

test('fingerprints are known browsers for known protocols', () => {
  const map = { sk6: ' Chrome ', vless: 'netscape', other: 'chrome', 'vless-reality': '360' };
  expect(compactFingerprintMap(map)).toEqual({ sk6: 'chrome', 'vless-reality': '360' });
  expect(compactFingerprintMap(['chrome'])).toEqual({});
});

test('record fragments are refused for Reality, with a count', () => {
  const compact = (record: object) => compactRecordFragmentConfig(parseRecordFragmentConfig(record));
  expect(compact({ enabled: true, applyToVlessFb: true, applyToAnyTLS: true })).toEqual({
    anytls: true,
    vlessFb: true,
  });
  expect(compact({ enabled: 'true', applyToAnyTLS: true })).toBeUndefined();
  expect(logApp).not.toHaveBeenCalled();
  compact({ enabled: true, applyToReality: true });
  expect(compact({ enabled: true, applyToReality: true, nodeId: 7 })).toBeUndefined();
  expect(logApp).toHaveBeenLastCalledWith(
    'warn',
    expect.any(String),
    expect.objectContaining({ fireCount: 2, nodeId: 7 }),
  );
});

test('mainland networks keep off the ranges that they reset', async () => {
  expect(compactF1Config()).toBeUndefined();
  jest.useFakeTimers();
  const read = async (info: object) => {
    jest.setSystemTime(Date.now() + 5_000);
    native.box = { getCarrierInfo: async () => info };
    await getCarrierInfo();
    return compactF1Config();
  };
  expect(await read({ carrierSlug: 'cn-unicom' })).toMatchObject({ slug: 'cn-unicom', simState: '', countryIso: '' });
  expect(await read({ simState: 'absent', networkCountryIso: 'cn' })).toMatchObject({
    slug: '',
    cidrs: [expect.any(String), expect.any(String), expect.any(String)],
  });
  expect(await read({ carrierSlug: 'hk-csl', simState: 'ready', networkCountryIso: 'cn' })).toBeUndefined();
  jest.useRealTimers();
});
