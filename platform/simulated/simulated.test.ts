/*
 * Drives the simulated engine through the same native module that the app calls, from building a
 * profile to opening, closing and restarting. Jest's fake timers stand in for time, so work that
 * waits inside the engine ends only when a test moves the clock on. Most tests start an engine,
 * load a profile built from `REQUEST`, and then compare answers, events and log lines. Passing the
 * same phone to a second start plays a restart of the app, since the stored state lives on the
 * phone.
 */
import { generateKeyPairSync, sign } from 'node:crypto';
import { DEVELOPMENT_ROUTES } from '@/settings/development';
import { boxEvents, native } from '@/tests/platform/native-modules';
import { newPhone, startSimulatedEngine } from '@/tests/platform/simulated-engine';
import { base64UrlEncode, utf8Encode } from '@/utils/common/codec';

/**
 * A full node request, which tests vary by single members. It also has members that the request's
 * structs do not name, such as `nodeType` and `da`, and these must not make it fail. `ps` lists
 * trojan before vless-reality on purpose of no order: the first test of the builder expects the
 * order of `fp` instead.
 */
const REQUEST = {
  logLevel: 'warning',
  kind: 'android-native-profile-request-v1',
  mode: 'node',
  lineIP: '203.0.113.11',
  port: 8443,
  token: 'vt_secret',
  nodeType: 'sk6',
  fp: ['vless-reality', 'hysteria2', 'anytls', 'sk6-ws', 'sk6'],
  relay: {
    cdnDomain: 'cdn.veltrane.test',
    cdnPort: 443,
    sk6WsPort: 80,
    sk6WsPath: '/ws',
    relayOnly: false,
    originHidden: false,
    allowDirect: true,
    suppressDirectSk6: false,
    hasSk6Ws: true,
  },
  at: { domain: 'any.veltrane.test', port: 2087, password: 'p' },
  ps: [
    { type: 'trojan', tag: 'trojan', server: '203.0.113.11', port: 2053, password: 'p', sni: 's' },
    { type: 'vless-reality', tag: 'vless-reality', port: 443, uuid: 'u', sni: 's', public_key: 'k', short_id: '1' },
  ],
  ds: ['sk6-direct'],
  ut: { ge_tiers: { schemaVersion: 1, tiers: [{ kind: 'hysteria2', nodeId: 7 }] } },
  da: {},
  fpm: {},
  vw: [],
  rqd: ['video.test'],
  overridePreferredIPs: [],
  srs: '/rule-sets',
};

interface Profile {
  outbounds: { type: string; tag: string; outbounds?: string[]; token?: string }[];
}

/**
 * The merge is shallow: a changed `ut` replaces the whole member, tiers included. A member set to
 * undefined vanishes in `JSON.stringify`, which is how a test leaves one out.
 */
const build = async (changes: object = {}) =>
  String(await native.box?.buildEngineProfile?.(JSON.stringify({ ...REQUEST, ...changes })));
const tagsOf = (profileText: string, group: string) =>
  (JSON.parse(profileText) as Profile).outbounds.find(({ tag }) => tag === group)?.outbounds;

const failure = (errorReason: string) => ({ userInfo: { errorReason } });

/**
 * Starts the clock only after the work has begun, then hands back its result or its rejection. The
 * default of 2 s covers an open (350 ms), the first URL tests (150 ms later) and a close (120 ms).
 * Awaiting such a call directly would hang, because nothing would move the fake clock.
 */
async function settle<T>(work: Promise<T> | undefined, passMs = 2000): Promise<T | undefined> {
  const result = Promise.resolve(work);
  // A rejection is looked at below; it must not count as unhandled while the time passes.
  result.catch(() => undefined);
  // The async variant also lets promise callbacks run between timers, so code that continues after
  // one wait can set the next.
  await jest.advanceTimersByTimeAsync(passMs);
  return result;
}

/**
 * Gives back the array itself, which goes on filling after the call. Events from before the call
 * are missing, so where a test calls this decides what counts as the first entry.
 */
function hear(event: 'VPNLifecycle' | 'status' | 'console.log') {
  const heard: Record<string, unknown>[] = [];
  boxEvents()?.addListener(event, (payload) => heard.push(payload as Record<string, unknown>));
  return heard;
}

/**
 * Consent and a loaded profile must both come before `boxOpen`, which otherwise rejects at once.
 */
async function openTunnel(): Promise<void> {
  await native.box?.requireVpnPermissionWithOutcome?.();
  await native.box?.statusEventInit?.();
  await native.box?.setProfile?.(await build(), '香港 01');
  await settle(native.box?.boxOpen?.());
}

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

test('opens, counts, speaks and closes', async () => {
  const engine = startSimulatedEngine();
  const [lifecycle, status, log] = [hear('VPNLifecycle'), hear('status'), hear('console.log')];
  await openTunnel();
  expect(await native.box?.getStatus?.()).toBe('connected');

  // The tunnel is up after 350 ms and ticks each second, so with the 2 s of `openTunnel` eleven
  // ticks fall into this time. The fifth and the tenth also dial a connection, which is where the
  // debug and trace lines below come from.
  await jest.advanceTimersByTimeAsync(10_000);
  const totals = status.map(({ downlinkTotal }) => downlinkTotal as number);
  expect(totals.length).toBeGreaterThan(9);
  // Compares with a sorted copy, as `sort` works in place; equal means that the total never fell.
  expect(totals).toEqual([...totals].sort((a, b) => a - b));

  const messages = log.map(({ message }) => message as string);
  expect(messages).toContainEqual(expect.stringMatching(/^\[singbox\] LogEntry\{Level:4,Message:INFO\[0000\] .*,\}$/));
  expect(messages.join('\n')).toMatch(/outbound\/urltest\[proxy\]: outbound vless-reality available: \d+ms/);
  expect(messages.join('\n')).toMatch(/urltest\[google-egress\]: urltest selected hy2-ge-7/);
  expect(new Set(log.map(({ level }) => level))).toEqual(new Set(['info', 'debug', 'trace']));
  // The engine's own log takes warnings and worse, so a smooth run leaves it empty although the
  // events were many.
  expect(engine.ownLog).toEqual([]);

  expect(await settle(native.box?.boxClose?.())).toMatchObject({ stage: 'clean', finalStatus: 'disconnected' });
  expect(lifecycle).toEqual([{ event: 'vpn_stopped', reason: 'closed' }]);
  expect(await native.box?.boxClose?.()).toMatchObject({ stage: 'already_down' });
});

test('builds a profile from the request: order, groups, tickets, legs switched off', async () => {
  startSimulatedEngine();
  const profile = await build();
  // Hysteria2 is in `fp` but has no entry in `ps`, and the direct sk6 leg is switched off by `ds`,
  // so neither appears. Trojan, which `fp` does not name, comes last.
  expect(tagsOf(profile, 'proxy')).toEqual(['vless-reality', 'sk6-anytls', 'sk6-ws-cdn', 'trojan']);
  expect(tagsOf(profile, 'google-egress')).toEqual(['hy2-ge-7']);
  expect(profile).toContain('"token":"vt_secret"');
  expect(tagsOf(await build({ ut: { google_egress_route_suppressed: true } }), 'google-egress')).toBeUndefined();

  const vc = { uuid: 'u', wsPath: '/', wsHost: 'h', sni: 's', preferredIPs: [], backupDomains: [] };
  const worker = { ip: '203.0.113.50', port: 443, vc };
  // The same worker twice still gives two legs, numbered by place. The node's members stay in the
  // request and do no harm.
  const pool = await build({ mode: 'vlessPool', workers: [worker, worker] });
  expect(tagsOf(pool, 'proxy')).toEqual(['vless-fb-p1', 'vless-fb-p2']);
  await expect(build({ lineIP: undefined })).rejects.toMatchObject(failure('sing_box_parse_config_error'));
});

test('loads its own profile, whatever the node calls its legs', async () => {
  startSimulatedEngine();
  // The names collide with each other, with the tags the profile keeps for itself, and with the
  // egress leg. Loading the result is the real check, since a tag that stands twice is refused.
  const ps = ['a', 'a', 'a-2', 'direct', 'anytls-out', 'hy2-ge-7'].map((tag) => ({ ...REQUEST.ps[0], tag }));
  const profile = await build({ ps });
  await native.box?.setProfile?.(profile, 'node');
  expect(tagsOf(profile, 'proxy')?.slice(-5)).toEqual(['a', 'a-2', 'a-2-2', 'direct-2', 'hy2-ge-7']);
});

test.each([
  ['', 'config_empty'],
  ['{', 'sing_box_parse_config_error'],
  ['{"outbounds":[]}', 'default_outbound_not_found'],
])('refuses to load %p', async (text, errorReason) => {
  startSimulatedEngine();
  await expect(native.box?.setProfile?.(text, 'node')).rejects.toMatchObject(failure(errorReason));
});

const PROXY = { type: 'direct', tag: 'proxy' };

// Each row is spread over a profile that would load, so a row with its own `outbounds` replaces
// the good list, while the others add one broken reference to it. The last row hides its rule set
// in a nested rule, which must be searched too.
test.each([
  ['duplicate outbound tag', { outbounds: [PROXY, PROXY] }],
  ['duplicate dns server tag', { dns: { servers: [{ tag: 'a' }, { tag: 'a' }] } }],
  ['empty group', { outbounds: [{ ...PROXY, outbounds: [] }] }],
  ['outbound not found', { outbounds: [{ ...PROXY, outbounds: ['gone'] }] }],
  ['outbound not found', { outbounds: [{ ...PROXY, detour: 'gone' }] }],
  ['outbound not found', { dns: { servers: [{ tag: 'a', detour: 'gone' }] } }],
  ['outbound not found', { route: { rules: [{ outbound: 'gone' }] } }],
  ['dns server not found', { dns: { final: 'gone' } }],
  ['dns server not found', { dns: { rules: [{ server: 'gone' }] } }],
  ['rule set not found', { route: { rules: [{ rules: [{ rule_set: 'gone' }] }] } }],
])('refuses a profile that does not hold together: %s', async (why, fault) => {
  startSimulatedEngine();
  await expect(
    native.box?.setProfile?.(JSON.stringify({ outbounds: [PROXY], ...fault }), 'node'),
  ).rejects.toMatchObject({
    ...failure('sing_box_parse_config_error'),
    message: expect.stringContaining(why),
  });
});

test('asks for consent as it is told, and does not open without it', async () => {
  // The outcomes are used up in order, one for each time the app asks.
  startSimulatedEngine().consent('activity_unavailable', 'denied', 'granted');
  await native.box?.setProfile?.(await build(), 'node');
  const ask = () => native.box?.requireVpnPermissionWithOutcome?.();
  expect(await ask()).toEqual({ granted: false, launched: false, reason: 'activity_unavailable' });
  expect(await ask()).toMatchObject({ granted: false, launched: true });
  // Needs no `settle`: the missing consent is found before the open begins to wait.
  await expect(native.box?.boxOpen?.()).rejects.toMatchObject({
    code: 'VPN_PERMISSION_ERROR',
    userInfo: { errorReason: 'vpn_consent_required' },
  });
  expect(await ask()).toMatchObject({ granted: true });
  await settle(native.box?.boxOpen?.());
  expect(await native.box?.getStatus?.()).toBe('connected');
});

test('plays every kind of fault, and holds to it after a restart of the app', async () => {
  const phone = newPhone();
  const engine = startSimulatedEngine(phone);
  await openTunnel();

  // The first answer stands alone, so the tunnel stays up; with `works` the close is really
  // carried out and only its answer is replaced.
  engine.playNext('boxClose', { answer: { stage: 'fail_closed' } }, { answer: 'stopped', works: true });
  expect(await native.box?.boxClose?.()).toEqual({ stage: 'fail_closed' });
  expect(await native.box?.getStatus?.()).toBe('connected');
  expect(await settle(native.box?.boxClose?.())).toBe('stopped');
  expect(await native.box?.getStatus?.()).toBe('disconnected');

  engine.play('boxOpen', { fails: 'sing_box_dial_error', delayMs: 500 });
  engine.play('tcpPing', { missing: true });
  engine.play('getPerDomainByteSnapshot', { answer: { subscriptionActive: true } });
  // The second engine on this phone must still play what was set on the first.
  startSimulatedEngine(phone);
  await expect(settle(native.box?.boxOpen?.())).rejects.toMatchObject(failure('sing_box_dial_error'));
  expect(native.box?.tcpPing).toBeUndefined();
  expect(await native.box?.getPerDomainByteSnapshot?.()).toEqual({ subscriptionActive: true });

  engine.reset();
  expect(native.box).toHaveProperty('boxOpen');
});

test('a tunnel outlives the app, and its record holds no ticket', async () => {
  const phone = newPhone();
  const first = startSimulatedEngine(phone);
  await openTunnel();
  // The clock is at 2 s here, and the 3 s after the restart bring further ticks, so the total must
  // go on from this value and not from 0.
  const before = first.state().downlinkTotal;

  const again = startSimulatedEngine(phone);
  expect(await native.box?.getStatus?.()).toBe('connected');
  await jest.advanceTimersByTimeAsync(3000);
  expect(again.state().downlinkTotal).toBeGreaterThan(before);
  expect(phone.session.getItem('veltrane.engine.state')).not.toContain('vt_secret');
  expect(await settle(native.box?.boxClose?.())).toMatchObject({ stage: 'clean' });
});

test('a close during an open ends it', async () => {
  startSimulatedEngine();
  await native.box?.requireVpnPermissionWithOutcome?.();
  await native.box?.setProfile?.(await build(), 'node');
  // Not awaited, so that the close comes while the open still waits. The close ends after 120 ms;
  // at 350 ms the open finds that its attempt is no longer the current one and rejects.
  const opening = native.box?.boxOpen?.();
  const closing = settle(native.box?.boxClose?.());
  await expect(opening).rejects.toMatchObject(failure('vpn_service_start_failed'));
  expect(await closing).toMatchObject({ stage: 'clean' });
  expect(await native.box?.getStatus?.()).toBe('disconnected');
});

// In the first row the stop meets an open that is under way, in the second one that is still held
// back by its delay.
test.each([
  ['an open', { delayMs: 0 }, 100],
  ['an open that is slow to begin', { delayMs: 5_000 }, 2_000],
])('the system may stop %s', async (_, play, atMs) => {
  const engine = startSimulatedEngine();
  const lifecycle = hear('VPNLifecycle');
  await native.box?.requireVpnPermissionWithOutcome?.();
  await native.box?.setProfile?.(await build(), 'node');
  engine.playNext('boxOpen', play);
  const opening = settle(native.box?.boxOpen?.(), atMs);
  // Attached before the stop, so that the rejection finds a handler. `settle` and the next line
  // pass at most 200 ms or 4 s together, which is still short of the open's end in either row.
  const failing = expect(opening).rejects.toMatchObject(failure('vpn_service_start_failed'));
  await jest.advanceTimersByTimeAsync(atMs);
  engine.stopTunnel('revoked');
  await jest.advanceTimersByTimeAsync(10_000);
  await failing;
  expect(lifecycle).toEqual([{ event: 'vpn_stopped', reason: 'revoked' }]);
  expect(engine.state()).toMatchObject({ status: 'disconnected', opens: 0 });
});

test('a close that the system has overtaken spares the next tunnel, and one that dies says nothing', async () => {
  const engine = startSimulatedEngine();
  await openTunnel();
  const lifecycle = hear('VPNLifecycle');
  // Left waiting on purpose: the system's stop and a new open both come before its 120 ms are
  // over. When it wakes it must see that a stop has happened since, or it would end the new
  // tunnel.
  const closing = native.box?.boxClose?.();
  engine.stopTunnel('revoked');
  await settle(native.box?.boxOpen?.());
  await closing;
  expect([engine.state().status, lifecycle]).toEqual(['connected', [{ event: 'vpn_stopped', reason: 'revoked' }]]);
  // A tunnel lost this way sends no event, so the count stays at 1.
  engine.loseTunnel();
  expect([await native.box?.getStatus?.(), lifecycle.length]).toEqual(['disconnected', 1]);
});

test('says lines as a test wants them', async () => {
  const engine = startSimulatedEngine();
  await openTunnel();
  const log = hear('console.log');
  // The tunnel came up at 350 ms and the clock stands at 2 s, an uptime of 1.65 s; 40 s more make
  // 41.65, hence `[0041]` below.
  engine.age(40);
  engine.log(engine.lines.denied(7), { wrapped: false });
  // The stamp is taken when the line is logged, not when it is delivered: it arrives after the
  // restart, yet still reads `[0041]`, while the URL tests after the restart read `[0000]`.
  engine.log(engine.lines.reloaded(), { delayMs: 3000 });
  engine.restartEngine();
  // A number is a leg's time in ms, a text the reason why it fails; 5 ms makes trojan the fastest.
  engine.testLegs({ 'hy2-ge-7': 'context deadline exceeded', trojan: 5 });
  await jest.advanceTimersByTimeAsync(3000);
  const messages = log.map(({ message }) => message as string);
  expect(messages[0]).toBe(
    '[singbox] ERROR[0041] [7 7ms] connection: open outbound connection: member-v3 entitlement denied',
  );
  expect(engine.ownLog[0]).toBe(messages[0]?.replace('[singbox] ', ''));
  expect(messages.join('\n')).toMatch(/INFO\[0000\] .*urltest\[proxy\]: urltest selected trojan/);
  expect(messages.join('\n')).toContain('outbound hy2-ge-7 unavailable: context deadline exceeded');
  expect(messages).toContain('[singbox] LogEntry{Level:4,Message:INFO[0041] reload finished,}');
});

test('measures connections and checks signatures', async () => {
  const engine = startSimulatedEngine();
  // Always moves the clock by 5 s, so both a slow answer and a timeout have come by then.
  const ping = (host: string, timeoutMs = 5000) => settle(native.box?.tcpPing?.(host, 443, timeoutMs), 5000);
  expect(await ping('203.0.113.11')).toBeGreaterThan(20);
  engine.ping('203.0.113.11', 'TCP_PING_ECONNREFUSED');
  engine.ping('203.0.113.12', 900);
  await expect(ping('203.0.113.11')).rejects.toMatchObject({ code: 'TCP_PING_ECONNREFUSED' });
  await expect(ping('203.0.113.12', 500)).rejects.toMatchObject({ code: 'TCP_PING_TIMEOUT' });

  const { privateKey, publicKey } = generateKeyPairSync('ed25519');
  // The algorithm is null because Ed25519 does its own hashing. The `x` of the exported JWK is the
  // bare public key in base64url, the form that the check takes.
  const signature = sign(null, utf8Encode('record'), privateKey).toString('base64url');
  const key = publicKey.export({ format: 'jwk' }).x ?? '';
  const verify = (text: string) => native.box?.verifyDnsTxtSignature?.(base64UrlEncode(utf8Encode(text)), signature, key);
  expect(await verify('record')).toBe(true);
  expect(await verify('recorD')).toBe(false);
});

test('hands over a runtime configuration that a test can change', () => {
  const engine = startSimulatedEngine();
  expect(native.box?.rc).toMatchObject({ b: 'veltrane', r: DEVELOPMENT_ROUTES });
  // Changes one member and leaves the others: `u` is still there afterwards.
  engine.configure({ b: 'other' });
  expect(native.box?.rc).toMatchObject({ b: 'other', u: 'https://api-1.veltrane.test' });
});
