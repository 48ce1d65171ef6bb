import {
  isSafeEndpointAddress,
  isValidEndpoint,
  normalizePortNumber,
  normalizeUrltestUrl,
  normalizeWsPath,
} from './endpoint';

test.each([
  ['8.8.8.8', true],
  ['100.64.0.1', true],
  ['172.32.0.1', true],
  ['0.1.2.3', false],
  ['10.1.2.3', false],
  ['169.254.1.1', false],
  ['172.16.0.1', false],
  ['192.168.1.1', false],
  ['224.0.0.1', false],
  ['255.255.255.255', false],
  ['2001:db8::1', true],
  ['[2001:DB8::1]', true],
  ['::', false],
  ['fe80::1', false],
  ['FEBF::1', false],
  ['fd00::1', false],
  ['ff02::1', false],
  [' Node.EXAMPLE.com. ', true],
  ['example', false],
  ['printer.local', false],
  ['a..b', false],
  ['-a.example', false],
  ['node.example:443', false],
  [`${'a'.repeat(64)}.example`, false],
  ['[]', false],
  ['8.8.8.8.', true],
  ['10.0.0.1.', false],
  ['10.1', false],
  ['167772161', false],
  ['012.0.0.1', false],
  ['0x0a.0.0.1', false],
  ['10.0.0.0x1', false],
  ['256.8.8.8', false],
  ['1.2.3.4.example', true],
  ['::ffff:8.8.8.8', true],
  ['::ffff:10.0.0.1', false],
  ['[::FFFF:a00:1]', false],
  ['::10.0.0.1', false],
  ['64:ff9b::10.0.0.1', false],
  ['0::0', false],
  ['2001:db8::1::2', false],
  ['2001:db8', false],
  ['2001:db8::1.2.3', false],
  ['1:2:3:4:5:6:7:8:9', false],
  [' ', false],
  [null, false],
])('the address %j may be dialled: %s', (address, isSafe) => {
  expect(isSafeEndpointAddress(address)).toBe(isSafe);
  expect(isSafeEndpointAddress(address, true)).toBe(isSafe);
});

test.each(['127.0.0.1', '127.0.0.1.', '::1', '[::1]', '0:0:0:0:0:0:0:1', '0::0001', '::ffff:127.0.0.1', 'LocalHost.'])('%s is the phone itself', (address) => {
  expect(isSafeEndpointAddress(address)).toBe(false);
  expect(isValidEndpoint(address, 443, { allowLoopback: true })).toBe(true);
});

test('a port is a whole number from 1 to 65535, also as text', () => {
  const ports = [443, ' 443 ', 65_535, 0, 65_536, 1.5, '', 'x', null, true];
  expect(ports.map((port) => normalizePortNumber(port, null))).toEqual([443, 443, 65_535, ...Array(7).fill(null)]);
  expect(isValidEndpoint('8.8.8.8', '443')).toBe(false);
});

test.each([
  ['https://probe.example', 'https://probe.example/'],
  [' https://probe.example/a?b=1 ', 'https://probe.example/a?b=1'],
  ['http://probe.example/', null],
  ['https://user@probe.example/', null],
  ['https://192.168.1.1/', null],
  ['https://localhost/', null],
  ['probe.example', null],
  [7, null],
])('%j as a URL to test with: %j', (value, url) => {
  expect(normalizeUrltestUrl(value)).toBe(url);
});

test('a WebSocket path begins with a slash', () => {
  expect([' ws ', '/ws', ' ', null].map(normalizeWsPath)).toEqual(['/ws', '/ws', '/', '/']);
});
