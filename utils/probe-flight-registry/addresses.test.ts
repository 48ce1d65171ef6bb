import { systemClock } from '@/utils/common/clock';
import { classifyResolvedIp, deriveCarrierReverseProxySuspected, deriveExitIpClassFromIp } from '.';
import { createProbeResolutionMap } from './resolutions';

test.each([
  ['31.13.94.41', 'poison_known'],
  ['127.0.0.1', 'sinkhole'],
  ['172.15.0.1', 'other'],
  ['172.16.0.1', 'sinkhole'],
  ['172.31.0.1', 'sinkhole'],
  ['172.217.4.46', 'google_cidr'],
  ['100.63.0.1', 'other'],
  ['100.127.0.1', 'sinkhole'],
  ['100.128.0.1', 'other'],
  ['74.114.31.9', 'google_cidr'],
  ['34.80.1.1', 'gcp_broad'],
  ['', 'other'],
  [null, 'other'],
])('%j is %s', (ip, ipClass) => {
  expect(classifyResolvedIp(ip)).toBe(ipClass);
});

test('a resolution is remembered for 15 minutes, and the host recorded longest ago goes first', () => {
  let now = 5_000;
  const map = createProbeResolutionMap({ ...systemClock, now: () => now });
  map.recordProbeResolution(' WWW.Example.com. ', '31.13.1.1');
  map.recordProbeResolution('second.example', '8.8.8.8');
  now += 900_000;
  expect(map.getProbeResolution('www.example.com')).toBe('poison_known');
  now += 1;
  expect(map.getProbeResolution('www.example.com')).toBeNull();

  map.recordProbeResolution('first.example', '8.8.8.8');
  now += 1;
  map.recordProbeResolution('second.example', '8.8.8.8');
  for (let host = 0; host < 63; host++) map.recordProbeResolution(`host-${host}.example`, '8.8.8.8');
  expect(map.getProbeResolution('first.example')).toBeNull();
  expect(map.getProbeResolution('second.example')).toBe('other');
});

test('a reverse proxy is suspected only for a Google-family host inside a suspect network', () => {
  const suspected = (hostname: unknown, dialedIp: unknown) =>
    deriveCarrierReverseProxySuspected({ hostname, dialedIp });
  expect(suspected('rr1.GoogleVideo.com', '111.13.4.5')).toBe(true);
  expect(suspected('rr1.googlevideo.com', '142.250.4.5')).toBe(false);
  expect(suspected('example.com', '111.13.4.5')).toBe(false);
  expect(suspected(null, undefined)).toBe(false);
});

test('an exit address is a data centre exit or unknown', () => {
  expect([' 13.250.1.1 ', '8.8.8.8', 'unknown', '', null].map(deriveExitIpClassFromIp)).toEqual([
    'as16509_datacenter',
    ...Array(4).fill('unknown'),
  ]);
});
