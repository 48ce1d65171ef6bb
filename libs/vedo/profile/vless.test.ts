import { compactVlessConfig, compactVlessWorkers, preferredEndpointList } from './vless';

test('a configuration keeps what can be dialled, in order', () => {
  const config = {
    rateLimitMbps: '100',
    backupDomains: [' b.example ', 'localhost', '', 7],
    preferredIPs: [{ address: '10.0.0.1', port: 443 }],
    preferredIP: '[2001:db8::1]',
    sni: 'localhost',
    wsHost: 'ws.example',
    wsPath: 'chat',
    uuid: ' u ',
    urltestUrl: 'http://bad.example',
    urltestProbeUrl: 'https://ignored.example',
  };
  expect(JSON.stringify(compactVlessConfig(config))).toBe(
    '{"uuid":" u ","wsPath":"/chat","wsHost":"ws.example","sni":"ws.example",' +
      '"preferredIPs":[{"address":"2001:db8::1","port":443}],"backupDomains":["b.example"],"rateLimitMbps":100}',
  );
  expect(compactVlessConfig({ wsHost: 'localhost' })).toMatchObject({ wsHost: '', sni: '', preferredIPs: [] });
});

test('preferred endpoints come once each, the phone itself included', () => {
  const list = [
    { address: ' 8.8.8.8 ', port: '443' },
    { address: '8.8.8.8', port: 443 },
    { address: '8.8.8.8', port: 80 },
    { address: '127.0.0.1', port: 443 },
    { address: '8.8.8.8' },
    null,
  ];
  expect(preferredEndpointList(list)).toEqual([
    { address: '8.8.8.8', port: 443 },
    { address: '8.8.8.8', port: 80 },
    { address: '127.0.0.1', port: 443 },
  ]);
});

test('every worker row becomes a record, faulty ones too', () => {
  const config = JSON.stringify({ cdnProvider: 'fastly', uuid: 'u', fingerprintMap: { vless: ' Chrome ' } });
  const [full, faulty] = compactVlessWorkers([
    { ip: '[2001:db8::1]', port: '443', config, cdnProvider: ' CF ' },
    { ip: ' ', port: 'x', config: 'nonsense', cdnProvider: 'other' },
  ]);
  expect(full).toMatchObject({
    ip: '2001:db8::1',
    port: 443,
    vc: { uuid: 'u' },
    fpm: { vless: 'chrome' },
    cdnProvider: 'cf',
  });
  expect(JSON.stringify(faulty)).toBe(
    '{"ip":"","port":0,"vc":{"uuid":"","wsPath":"/","wsHost":"","sni":"","preferredIPs":[],"backupDomains":[]}}',
  );
});
