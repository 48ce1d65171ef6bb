/*
 * Drives the whole detection against a played service whose resolvers can be made to give chosen
 * answers, then checks the verdict, its note and the range it names. The first table varies the
 * two lookups of the search site under a sound control, the second varies the control lookup
 * itself, and the third tests range matching directly.
 */
import { playService, type PlayedService } from '@/tests/fixtures/played-service';
import { whichCidr } from '@/utils/common/cidr';
import { runDnsPoisonDetect } from './dns-poison';
import { KNOWN_CN_CARRIER_CIDRS } from './known-ranges';

const GOOGLE = '142.251.1.1';
const GOOGLE_TOO = '216.58.200.4';
const POISON = '31.13.1.1';
const CARRIER = '221.1.2.3';
const UNKNOWN = '192.0.2.9';
const PRIMARY_RESOLVERS = ['1.1.1.1', 'dns.quad9.net', 'dns.adguard-dns.com'];
const BY_SECOND_LIST = { controlIp: '172.64.0.1', fallbackTransport: 'doh-alt-port', secondaryControlUsed: true };

let service: PlayedService;
// `void` keeps the hook from returning the service, since Jest accepts only a promise or nothing
// from it.
beforeEach(() => void (service = playService()));

// An empty answer plays a failed lookup. When both lookups agree on a poison address the result is
// still ambiguous, because agreement is judged before the forgers' ranges.
test.each<[system: string | null, doH: string | null, verdict: string, note?: string, cidr?: string]>([
  [GOOGLE, GOOGLE, 'clean', undefined, '142.250.0.0/15'],
  [GOOGLE_TOO, GOOGLE, 'clean', 'legs_both_google_cidr_roundrobin', '216.58.192.0/19'],
  [POISON, GOOGLE, 'cnGfwPoison', undefined, '31.13.0.0/16'],
  [POISON, null, 'cnGfwPoison', 'doh_unavailable_system_in_gfw_poison_cidr', '31.13.0.0/16'],
  [CARRIER, GOOGLE, 'carrierHijack', undefined, '221.0.0.0/13'],
  [CARRIER, null, 'carrierHijack', 'doh_unavailable_system_in_cn_carrier_cidr', '221.0.0.0/13'],
  [POISON, POISON, 'ambiguous', 'legs_agree_unknown_cidr', undefined],
  [GOOGLE, POISON, 'ambiguous', 'legs_disagree_system_unknown_cidr', undefined],
  [UNKNOWN, GOOGLE, 'ambiguous', 'legs_disagree_system_unknown_cidr', undefined],
  [GOOGLE, null, 'ambiguous', 'doh_unavailable_system_unknown_cidr', undefined],
  [null, GOOGLE, 'ambiguous', 'system_resolve_failed', undefined],
  [null, null, 'ambiguous', 'both_legs_failed', undefined],
])('%s beside %s is %s', async (systemIp, doHIp, verdict, note, attributedCidr) => {
  // The system lookup really asks this public resolver, so forging its answer plays the device's
  // own.
  service.hosts.resolvers.forge('www.google.com', systemIp ? [systemIp] : [], 'dns.google');
  service.hosts.resolvers.forge('www.google.com', doHIp ? [doHIp] : [], '1.1.1.1');
  const control = { controlIp: '104.16.132.229', fallbackTransport: 'doh443', latencyMs: expect.any(Number) };
  // `toEqual` treats an undefined property as absent, so rows without a note also prove that none
  // was set.
  expect(await runDnsPoisonDetect()).toEqual({ verdict, note, attributedCidr, systemIp, doHIp, ...control });
});

test.each<[string, first: string[][], second: string[], object]>([
  ['one answer is enough', [[], [], ['172.64.0.1']], [], { verdict: 'clean', controlIp: '172.64.0.1' }],
  ['a forged one voids the verdict', [['10.0.0.1'], [], []], [], { note: 'control_doh_unexpected_ip:10.0.0.1' }],
  ['the second list steps in', [], ['172.64.0.1'], { verdict: 'clean', ...BY_SECOND_LIST }],
  ['unless it is forged', [], ['10.0.0.1'], { verdict: 'ambiguous', note: 'control_doh_unreachable', controlIp: null }],
])('the control lookup: %s', async (_, first, second, expected) => {
  service.hosts.resolvers.forge('cloudflare.com', second);
  // Position in `first` picks the resolver; a missing entry means that resolver has no address to
  // give.
  PRIMARY_RESOLVERS.forEach((host, at) => service.hosts.resolvers.forge('cloudflare.com', first[at] ?? [], host));
  expect(await runDnsPoisonDetect()).toMatchObject(expected);
});

// The second and third rows sit on either side of the upper edge of a /13, which spans eight
// values of the second octet, 0 to 7. In the fourth, unreadable entries are skipped and the /0
// wins over the later exact match because it is listed first.
test.each<[string, readonly string[], string | null]>([
  [' 47.100.1.1 ', KNOWN_CN_CARRIER_CIDRS, '47.96.0.0/11'],
  ['221.7.255.255', KNOWN_CN_CARRIER_CIDRS, '221.0.0.0/13'],
  ['221.8.0.0', KNOWN_CN_CARRIER_CIDRS, null],
  ['255.0.0.1', ['255.0.0.1', '255.0.0.1/33', 'x/0', '255.0.0.0/32', '9.9.9.9/0', '255.0.0.1/32'], '9.9.9.9/0'],
  ['1.2.3.256', ['0.0.0.0/0'], null],
  ['2001:db8::1', ['0.0.0.0/0'], null],
])('the range of "%s"', (ip, list, range) => expect(whichCidr(ip, list)).toBe(range));
