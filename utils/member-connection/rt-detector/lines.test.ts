import { DENIED, playDetector, RESET, type PlayedDetector } from '@/tests/fixtures/rt-detector';
import {
  classifyMemberRtLine,
  createMemberRtLineHandler,
  formatMemberRtMarker,
  formatMemberRtSeconds,
  memberRtPlain,
} from '.';

const PROBE = 'outbound/urltest[proxy]: outbound vless-fb unavailable:';

function counting(changes?: Parameters<typeof playDetector>[0]): PlayedDetector {
  const play = playDetector(changes);
  play.sitOutGrace();
  return play;
}

beforeEach(() => jest.useFakeTimers({ now: 0 }));
afterEach(() => jest.useRealTimers());

test.each([
  [`[42 5ms] connection: ${DENIED}`, { kind: 'a', key: '42' }],
  [`connection: ${DENIED}`, { kind: 'a', key: 'noid' }],
  [`[42 5ms] dns: exchange failed: ${DENIED}`, { kind: 'none', key: null }],
  [`[42 5ms] connection: ${RESET}`, { kind: 'b', key: '42' }],
  [`[42 5ms] connection: ${RESET.replace('198.51.100.7', '172.19.0.1')}`, { kind: 'none', key: null }],
  ['[42 5ms] connection: handshake failed: bad record', { kind: 'b-unknown', key: '42' }],
  ['[42 5ms] connection: handshake failed: i/o timeout', { kind: 'none', key: null }],
  [`${PROBE} ${DENIED}`, { kind: 'c', key: 'vless-fb', denied: true }],
  [`${PROBE} i/o timeout`, { kind: 'c', key: 'vless-fb', denied: false }],
  [`${PROBE} context canceled`, { kind: 'none', key: null }],
  [`${PROBE.replace('proxy', 'google-egress')} ${DENIED}`, { kind: 'none', key: null }],
  ['reload finished', { kind: 'none', key: null, reload: true }],
])('%s', (text, expected) => {
  expect(classifyMemberRtLine(`WARN[0041] ${text}`)).toEqual({ uptime: 41, reload: false, ...expected });
});

test('colours, what is left of them, and the wrapper go before a line is read', () => {
  const line = `LogEntry{Level:2,Message:\u001b[31mERROR\u001b[0m[0041] [[38;5;141m42[0m 5ms] ${DENIED},}`;
  expect(memberRtPlain(line)).toBe(`ERROR[0041] [42 5ms] ${DENIED}`);
  expect(classifyMemberRtLine(line)).toMatchObject({ uptime: 41, kind: 'a', key: '42' });
  expect(classifyMemberRtLine(undefined)).toMatchObject({ uptime: null, kind: 'none' });
});

test('a marker is one line of tokens, without its empty fields', () => {
  const marker = { stage: 'ok', cause: 'a', late: undefined, code: null, why: '', ms: 0 };
  expect(formatMemberRtMarker(marker)).toBe('[vpn579-rt-ok] stage=ok cause=a ms=0');
  const seconds = [61.5, 12.34567, 600.0004, 1234.5678];
  expect(seconds.map(formatMemberRtSeconds)).toEqual(['61.5', '12.346', '600', '1234.57']);
});

test.each([
  ['two connections 10 s apart', [30, 40], [1, 2], 1],
  ['two connections 11 s apart', [30, 41], [1, 2], 0],
  ['one connection for 50 s', [30, 40, 50, 60, 70, 80], [], 0],
  ['one connection for 60 s', [30, 40, 50, 60, 70, 80, 90], [], 1],
  ['one connection with a pause', [30, 40, 51, 60, 70, 80, 90], [], 0],
  ['one connection within the grace and one after it', [29, 30], [1, 2], 0],
])('denials of %s, all delivered at once', (_, uptimes, ids: number[], triggers) => {
  const { write, detector } = counting();
  uptimes.forEach((uptime, at) => write(`[${ids[at] ?? 1} 5ms] connection: ${DENIED}`, uptime));
  expect(detector.snapshot().seq).toBe(triggers);
});

test('the markers of a denial name the leg that dialled, the surroundings, and how late the line came', () => {
  const resolveSrv = (out: string) => (out === 'vless-fb' ? '203.0.113.9' : 'a b');
  const { write, detector, markers, pass } = counting({ resolveSrv });
  write('[1 2ms] outbound/vless[vless-fb]: outbound connection to example.com:443');
  write('[2 2ms] outbound/shadowtls[sk6-shadowtls]: outbound multiplex tcp connection to example.com:443');
  write('[2 3ms] outbound/anytls[anytls-out]: outbound connection to example.com:443');
  detector.setNet('cellular');
  detector.setForeground(false);
  pass(2.5);
  [1, 2].forEach((id) => write(`[${id} 5ms] connection: ${DENIED}`, 30));
  expect(markers()).toEqual([
    'observed cause=a conns=1 out=vless-fb proto=vless srv=203.0.113.9 net=cellular fg=0 lat=2500',
    'trigger cause=a seq=1 conns=2 out=sk6-shadowtls proto=shadowtls net=cellular fg=0 lat=2500',
  ]);
});

test.each([
  ['inbound/tun[tun-in]: inbound packet connection to 203.0.113.9:443', ''],
  ['outbound/vless[vless-fb]: outbound connection to [2001:db8::1]:443', ' out=vless-fb proto=vless'],
  [`outbound/vless[vless-fb]: outbound connection to example.com:443: ${DENIED}`, ' out=vless-fb proto=vless'],
])('an everyday line gives its uptime and its dial, and hides no denial: %s', (text, address) => {
  const { detector, write, markers } = playDetector();
  detector.onLine(`LogEntry{Level:4,Message:\u001b[36mINFO\u001b[0m[0012] [\u001b[38;5;141m1\u001b[0m 2ms] ${text},}`);
  expect(detector.snapshot().anchor).toBe(12);
  write(`[1 5ms] connection: ${DENIED}`, 42);
  detector.onLine(`INFO[0042] [2 2ms] ${text}`);
  expect(markers()[0]).toBe(`observed cause=a conns=1${address}`);
  expect(detector.snapshot().seq).toBe(text.includes(DENIED) ? 1 : 0);
});

test('of 513 dialled connections, the one that was dialled longest ago is forgotten', () => {
  const { write, deny, markers } = counting();
  const ids = [1, 2, 1, ...Array.from({ length: 511 }, (_, at) => 100 + at)];
  ids.forEach((id) => write(`[${id} 2ms] outbound/vless[vless-fb]: outbound connection to example.com:443`));
  deny();
  expect(markers()).toEqual(['observed cause=a conns=1 out=vless-fb proto=vless', 'trigger cause=a seq=1 conns=2']);
});

test.each<[string, (play: PlayedDetector) => unknown]>([
  ['not-connected', ({ detector }) => detector.onEvent('disconnected')],
  ['teardown', ({ detector }) => detector.onEvent('user-stop')],
  ['teardown', ({ owner }) => Object.assign(owner, { isTeardown: true, isBusy: true })],
  ['busy', ({ owner }) => (owner.isBusy = true)],
  ['grace', ({ detector }) => detector.onEvent('mode-switch')],
  ['grace', ({ detector }) => detector.ticketRenewedElsewhere({ newTicket: false })],
  ['grace', ({ write }) => write('reload finished')],
])('denials are suppressed as %s, and said so once a minute for each cause', (reason, cause) => {
  const play = counting();
  cause(play);
  play.deny();
  play.deny();
  play.failLeg('vless-fb', DENIED);
  expect(play.markers()).toEqual([
    `suppressed cause=a reason=${reason}`,
    `suppressed cause=c reason=${reason} leg=vless-fb`,
  ]);
  expect(play.detector.snapshot().slot).toBeNull();
});

test('any line is wanted until one gives the uptime, and the grace runs from that one', () => {
  const { detector, write, pass } = playDetector();
  const look = () => [detector.wantsAnyLine(), detector.snapshot().graceLeftMs];
  pass(10);
  detector.onLine('a line without a level');
  expect(look()).toEqual([true, 50_000]);
  write('started');
  pass(5);
  expect(look()).toEqual([false, 25_000]);
  detector.onEvent('disconnected');
  expect(look()).toEqual([false, 0]);
});

test('an engine whose uptime falls has restarted: a new grace begins, and what it wrote before is forgotten', () => {
  const { write, markers, detector } = counting();
  const deny = (id: number, uptime: number) => write(`[${id} 5ms] connection: ${DENIED}`, uptime);
  write('[3 2ms] outbound/vless[vless-fb]: outbound connection to example.com:443');
  deny(1, 30);
  deny(4, 0);
  deny(5, 1);
  deny(2, 30);
  expect(detector.snapshot().seq).toBe(0);
  deny(3, 30);
  expect(markers().slice(1)).toEqual(['suppressed cause=a reason=grace', 'trigger cause=a seq=1 conns=2']);
});

test.each([
  [1, 0, []],
  [3, 5, ['observed cause=c fail=1/3', 'shadow cause=c n=1 fail=2/3']],
  [3, 6, ['observed cause=c fail=1/3']],
  [4, 0, ['observed cause=c fail=1/4']],
])('of %i legs, two fail their test %i s apart', (legs, seconds, expected) => {
  const { detector, markers, pass, failLeg } = counting();
  createMemberRtLineHandler(detector, () => legs)(`ERROR[30] ${PROBE} i/o timeout`);
  pass(seconds);
  failLeg('sk6-direct');
  expect(markers()).toEqual(expected);
});

test('hits of the other causes are only counted, and told once a minute', () => {
  const { fail, pass, markers, detector } = counting();
  fail(RESET, 1, 2, 3, 4, 5, 6);
  pass(60);
  fail(RESET, 7, 8);
  const shadows = markers().filter((text) => text.startsWith('shadow'));
  expect(shadows).toEqual(['shadow cause=b n=1 conns=2', 'shadow cause=b n=3 conns=2']);
  expect(detector.snapshot().slot).toBeNull();
});

test.each([
  ['20 connections over a minute', RESET, [20, 20, 20], 5, ['trigger cause=b seq=1 conns=20 dur=60']],
  ['too few connections', RESET, [20, 20, 20], 4, []],
  ['less than a minute', RESET, [20, 20, 19], 9, []],
  ['a gap', RESET, [20, 21, 20], 9, []],
  ['failures of an unknown kind', 'handshake failed: bad record', [20, 20, 20], 9, []],
])('resets as a clue: %s', (_, why, gaps, conns, expected) => {
  const { fail, pass, markers } = counting();
  [0, ...gaps].forEach((gap, burst) => {
    pass(gap);
    fail(why, ...Array.from({ length: conns }, (_id, at) => 100 * burst + at));
  });
  expect(markers().filter((text) => text.startsWith('trigger'))).toEqual(expected);
});

test('an owner whose callbacks fail counts as idle, is told so once, and still gets its fetch', () => {
  const broken = (): never => {
    throw new Error('broken');
  };
  const owner = { isBusy: broken, isTeardown: broken, act: broken, onAwaitingChange: broken };
  const { deny, pass, markers, detector } = counting(owner);
  deny();
  pass(1);
  expect(markers().filter((text) => text.startsWith('error'))).toEqual(['error where=isTeardown']);
  expect(detector.snapshot().slot).toBe('fetch');
});
