import { compactOdohConfig } from './oblivious-dns';

test('oblivious name resolution needs two https addresses', () => {
  const odoh = { enabled: true, proxyUrl: ' https://p.example ', targetUrl: 'https://t.example' };
  expect(compactOdohConfig({ odoh })).toEqual({ en: true, pu: 'https://p.example', tu: 'https://t.example' });
  expect(compactOdohConfig({ odoh: { ...odoh, proxyUrl: 'http://p.example' } })).toBeUndefined();
});
