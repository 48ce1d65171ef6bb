import type { CarrierInfo } from '@/utils/telemetry/carrier';
import { decideCarrierCmDnsOverride, parseCarrierDohBlocklist } from '.';
import { applyDnsTransportOrder, buildDnsTransportEntries } from './dns-options';
import { parseBackupDomainEntries } from './node/backup-domains';
import { buildEchOptions } from './tls';

const sims = (...slugs: string[]) => ({ carriers: slugs.map((carrierSlug) => ({ carrierSlug })) });

test.each<[Partial<CarrierInfo>, string, string | null]>([
  [{ carrierSlug: 'cn-telecom' }, 'cnTelecomMatch', 'cn-telecom'],
  [sims('cn-mobile', 'abroad'), 'cnMobileMatch', 'cn-mobile'],
  [{ carrierSlug: 'cn-unicom', ...sims('abroad', 'cn-mobile') }, 'cnUnicomMatchDualSim', 'cn-unicom'],
  [{ carrierSlug: 'abroad', ...sims('cn-mobile') }, 'notCnMobile', null],
  [{ carrierSlug: 'cn-mobile', simState: 'absent', networkCountryIso: 'cn' }, 'cnMobileMatch', 'cn-mobile'],
  [{ carrierSlug: 'cn-mobile', simState: 'absent', networkCountryIso: 'hk' }, 'noSim', null],
  [{ carrierSlug: 'cn-mobile', error: 'native_module_unavailable' }, 'nativeUnavailable', null],
])('the carrier %j is judged %s, unless the service has switched that off', (reading, reason, matchedCarrierSlug) => {
  const info = { platform: 'android', queriedAt: 0, ...reading };
  expect(decideCarrierCmDnsOverride(info, true)).toEqual({ enabled: !!matchedCarrierSlug, reason, matchedCarrierSlug });
  expect(decideCarrierCmDnsOverride(info, false).reason).toBe('boKillSwitch');
});

test('a blocklist with nothing usable is none', () => {
  expect(parseCarrierDohBlocklist({ _ports: [0, 70_000, '53'], _doh_fqdns: [' '], abroad: ['a'] })).toBeUndefined();
});

test.each([
  ['cn', undefined, true],
  ['US', undefined, false],
  [undefined, undefined, false],
  [undefined, { default: true }, true],
  ['cn', { default: false }, false],
  ['cn', { default: false, CN: true }, true],
  ['IR', { IR: false, default: true }, false],
])('ECH in the region %p with the wishes %j is on: %p', (region, regions, isOn) => {
  const options = buildEchOptions({ enabled: true, configList: ' list ', regions }, region);
  expect(options).toEqual(isOn ? { enabled: true, config: ['list'] } : undefined);
});

test.each([
  ['fixed', 'a 𝄞 c d e'],
  ['doq-first', '𝄞 d a c e'],
  ['doh3-first', 'a 𝄞 c d e'],
  // Worked out apart from this code, over UTF-16 units: code points or bytes give other orders.
  ['random', '𝄞 c d e a'],
])('resolvers in the order "%s", all through the tunnel', (order, servers) => {
  const entries = buildDnsTransportEntries([
    { type: ' HTTPS', server: 'a', detour: 'direct' },
    { type: 'quic', server: '𝄞' },
    { type: 'DoH', server: 'unknown' },
    { type: 'tls', server: 'c', tag: '解析' },
    { type: 'quic', server: 'd' },
    { type: 'udp', server: 'e' },
  ]);
  expect(applyDnsTransportOrder(entries, order)).toMatchObject(
    servers.split(' ').map((server) => ({ server, detour: 'proxy' })),
  );
});

test('backup domains go by their priority, and never point into the local network', () => {
  const entries = [
    { domain: 'five.test', priority: 5, ip: '10.0.0.1' },
    'none.test',
    'printer.local',
    { domain: 'one.test', priority: 1 },
  ];
  expect(parseBackupDomainEntries(entries)).toEqual([
    { domain: 'one.test', priority: 1 },
    { domain: 'five.test', priority: 5 },
    { domain: 'none.test' },
  ]);
});
