import { compactAmneziawgConfig } from './amneziawg';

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
