import { VEdo } from '@/libs/vedo';
import { playService, type PlayedService } from '@/tests/fixtures/played-service';
import { signIn } from '@/tests/fixtures/signed-in-member';
import { changeAppState } from '@/tests/platform/app-state';
import { stored } from '@/tests/platform/key-value';
import { secrets } from '@/tests/platform/secure-store';
import { newPhone, startSimulatedEngine } from '@/tests/platform/simulated-engine';
import { getFireMarkerCount } from '@/utils/fire-marker';
import { buildMemberProfile } from '@/utils/member-connection/connect';
import { acquireConnectionSwitchState, releaseConnectionSwitchState } from '@/utils/tunnel/connection-switch';
import { provideEngine, vedo } from '@/utils/tunnel/engine';
import { closeVpnForSessionEnd } from '@/utils/session-end';
import { isIsolatedTestInFlight, runIsolatedDiagnosticTest, type IsolatedTestParams, type IsolatedTestPhase } from '.';

const NODE_ID = 103;
const SITE = 'https://github.com';

let service: PlayedService;
let engine: ReturnType<typeof startSimulatedEngine>;
let profile: string;
let phases: IsolatedTestPhase[];

async function finish<T>(work: Promise<T>): Promise<T> {
  await jest.advanceTimersByTimeAsync(60_000);
  return work;
}

function start(change: Partial<IsolatedTestParams> = {}) {
  const onProgress = (phase: IsolatedTestPhase) => void phases.push(phase);
  const buildBaseConfig = async () => profile;
  return runIsolatedDiagnosticTest({ protocol: 'trojan', nodeId: NODE_ID, buildBaseConfig, onProgress, ...change });
}

async function connect(): Promise<void> {
  await vedo().initialize();
  await vedo().setProfile(profile, { nodeName: '日本 01' });
  await vedo().open();
}

beforeEach(async () => {
  jest.useFakeTimers();
  stored.clear();
  secrets.clear();
  changeAppState('active');
  service = playService();
  engine = startSimulatedEngine(newPhone(), service.state.tickets);
  provideEngine(new VEdo());
  await signIn();
  ({ profile } = await finish(buildMemberProfile({ nodeId: NODE_ID, intent: 'diagnostic' }, {}, 'global')));
  phases = [];
});
afterEach(() => jest.useRealTimers());

test("a good leg takes the place of the member's tunnel, carries every site, and is closed again", async () => {
  await finish(connect());
  const markers = getFireMarkerCount('isolated-protocol-probe');
  const running = start();
  const second = await start({ protocol: 'hysteria2' });
  expect(second).toMatchObject({ reasonDetail: 'another-test-in-flight', elapsedMs: 0 });
  expect(isIsolatedTestInFlight()).toBe(true);

  const { ok, reason, outboundTag, siteResults } = await finish(running);
  expect([ok, reason, outboundTag]).toEqual([true, undefined, 'trojan']);
  expect(siteResults.map((site) => site.ok)).toEqual(Array(9).fill(true));
  expect(service.received(SITE).map(({ way }) => way?.leg)).toEqual(['trojan']);
  expect(getFireMarkerCount('isolated-protocol-probe') - markers).toBe(9);
  expect(phases).toEqual(['building', 'isolating', 'installing', 'connecting', 'probing', 'restoring', 'done']);
  expect([engine.state().status, isIsolatedTestInFlight()]).toEqual(['disconnected', false]);
});

test('a dead leg fails, though its tunnel comes up and the node has others that work', async () => {
  engine.testLegs({ trojan: 'context deadline exceeded' });
  const { ok, reason, siteResults } = await finish(start());
  expect([ok, reason, siteResults.length, engine.state().status]).toEqual([false, undefined, 9, 'disconnected']);
  expect((await finish(start({ protocol: 'hysteria2' }))).ok).toBe(true);
});

test.each<[string, string, () => Promise<unknown>]>([
  ['base-config-build-failed', 'diagnostic-not-logged-in', () => Promise.reject(new Error('diagnostic-not-logged-in'))],
  ['config-resolve-failed', 'native-build-failed', async () => ({ kind: 'of-tomorrow' })],
  ['isolation-build-failed', 'no-matching-outbound', async () => ({ outbounds: [{ type: 'direct', tag: 'direct' }] })],
])("%s leaves the member's tunnel alone", async (reason, reasonDetail, buildBaseConfig) => {
  await finish(connect());
  expect(await finish(start({ buildBaseConfig }))).toMatchObject({ ok: false, reason, reasonDetail });
  expect(engine.state()).toMatchObject({ status: 'connected', opens: 1 });
});

test('an engine that does not start is given no profile', async () => {
  engine.play('libInitialize', { fails: 'unknown' });
  const failure = { reason: 'engine-init-failed', reasonDetail: 'VEdo initAndroidOnce failed', outboundTag: 'trojan' };
  expect(await finish(start())).toMatchObject(failure);
  expect(engine.state().loaded).toBeNull();
});

test.each<[string, IsolatedTestPhase, () => unknown]>([
  ['set-profile-failed', 'installing', () => engine.playNext('setProfile', { fails: 'unknown' })],
  ['tunnel-open-failed', 'connecting', () => engine.playNext('boxOpen', { fails: 'sing_box_dial_error', works: true })],
  ['tunnel-up-timeout', 'connecting', () => engine.play('getStatus', { answer: 'connecting' })],
  ['probe-suppressed-switch', 'probing', () => acquireConnectionSwitchState()],
])('after %s the engine is down, and no site was asked', async (reason, lastPhase, arrange) => {
  await finish(connect());
  arrange();
  const result = await finish(start());
  releaseConnectionSwitchState(acquireConnectionSwitchState());
  expect(result).toMatchObject({ ok: false, reason, outboundTag: 'trojan', siteResults: [] });
  expect([phases.at(-1), engine.state().status, service.received(SITE)]).toEqual([lastPhase, 'disconnected', []]);
});

test('an error of the caller in mid-run closes the tunnel and frees the test', async () => {
  function onProgress(phase: IsolatedTestPhase): void {
    if (phase === 'probing') throw new Error('no panel');
  }
  expect(await finish(start({ onProgress }))).toMatchObject({ reason: 'probe-failed', reasonDetail: 'no panel' });
  expect([engine.state().status, isIsolatedTestInFlight()]).toEqual(['disconnected', false]);
});

test.each([
  ['is lost before the sites are asked', 0, () => engine.loseTunnel()],
  ['is lost while they answer', 200, () => engine.loseTunnel()],
  ['is ended by the system while they answer', 200, () => engine.stopTunnel('revoked')],
  ['is lost, and the engine says no more', 200, () => [engine.loseTunnel(), engine.play('getStatus', { neverSettles: true })]],
])('no site speaks for a protocol whose tunnel %s', async (_, afterMs, end) => {
  service.faults.set('outside', { delayMs: 500 });
  const onProgress = (phase: IsolatedTestPhase) => void (phase === 'probing' && setTimeout(end, afterMs));
  const markers = getFireMarkerCount('isolated-protocol-probe');
  const result = await finish(start({ onProgress }));
  expect(result).toMatchObject({ ok: false, reason: 'probe-failed', siteResults: [] });
  expect(getFireMarkerCount('isolated-protocol-probe')).toBe(markers);
});

test('a close that fails is told beside what the sites gave', async () => {
  engine.playNext('boxClose', { fails: 'unknown' });
  expect(await finish(start())).toMatchObject({ ok: true, reason: 'restore-failed', siteResults: { length: 9 } });
});

test.each([
  ['its profile is built', 500, 0],
  ['its profile is loaded', 1_500, 0],
  ['its open outlasts the wait of the sign-out', 2_500, 1],
])('a sign-out while %s leaves no tunnel', async (_, atMs, opens) => {
  engine.playNext('setProfile', { delayMs: 1_000 });
  engine.playNext('boxOpen', { delayMs: 12_000 });
  const running = start({ buildBaseConfig: () => new Promise((resolve) => setTimeout(resolve, 1_000, profile)) });
  await jest.advanceTimersByTimeAsync(atMs);
  await finish(closeVpnForSessionEnd('sign_out'));
  expect(await running).toMatchObject({ ok: false, reason: 'tunnel-open-failed' });
  expect([engine.state().status, engine.state().opens, service.received(SITE)]).toEqual(['disconnected', opens, []]);
});
