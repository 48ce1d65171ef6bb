import { compactFingerprintMap } from './fingerprints';

test('fingerprints are known browsers for known protocols', () => {
  const map = { sk6: ' Chrome ', vless: 'netscape', other: 'chrome', 'vless-reality': '360' };
  expect(compactFingerprintMap(map)).toEqual({ sk6: 'chrome', 'vless-reality': '360' });
  expect(compactFingerprintMap(['chrome'])).toEqual({});
});
