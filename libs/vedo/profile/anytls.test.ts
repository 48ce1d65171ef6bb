import { compactAnytlsConfig } from './anytls';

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
