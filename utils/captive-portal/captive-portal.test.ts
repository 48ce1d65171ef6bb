import { openUrl } from '@/platform/open-url';
import { fired } from '@/tests/fixtures/fired-markers';
import { changeAppState } from '@/tests/platform/app-state';
import { startSimulatedEngine } from '@/tests/platform/simulated-engine';
import { sleep } from '@/utils/common/clock';
import { provideEngine, type TunnelEngine } from '@/utils/tunnel/engine';
import { CaptivePortalState } from '.';

jest.mock('@/platform/open-url', () => ({ openUrl: jest.fn(() => Promise.reject(new Error('no browser'))) }));
jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);
const session = { close: jest.fn(), resumeFromCaptivePortal: jest.fn() };
const outcomes = () => fired('captive-portal-js-state').map(({ phase, outcome }) => `${phase} ${outcome}`);

let engine: ReturnType<typeof startSimulatedEngine>;
let portal: CaptivePortalState;

async function hear(...actions: string[]): Promise<string> {
  for (const action of actions) {
    portal.receiveNativeCaptiveAction({ action });
    await pass(0);
  }
  return portal.getPhase();
}

beforeEach(() => {
  jest.useFakeTimers();
  jest.clearAllMocks();
  engine = startSimulatedEngine();
  session.close.mockResolvedValue('clean');
  session.resumeFromCaptivePortal.mockResolvedValue(undefined);
  provideEngine(session as Partial<TunnelEngine> as TunnelEngine);
  portal = new CaptivePortalState();
});
afterEach(() => jest.useRealTimers());

test.each([
  [['pause_request', 'resume_request', 'unheard_of'], 'idle'],
  [['portal_confirmed', 'portal_cleared'], 'idle'],
  [['portal_confirmed', 'pause_request', 'portal_cleared', 'portal_confirmed'], 'paused'],
  [['pause_confirmed', 'resume_request'], 'idle'],
  [['pause_confirmed', 'pause_orphaned'], 'idle'],
  [['portal_confirmed', 'coordinator_reset'], 'idle'],
])('%j ends in "%s"', async (actions, phase) => {
  expect(await hear(...actions)).toBe(phase);
  expect(portal.isGateActive()).toBe(phase === 'paused');
});

test('a stop opens the gate of a confirmed portal, whose end nobody would hear', async () => {
  await hear('portal_confirmed');
  portal.abandonPause('stop');
  expect(portal.isGateActive()).toBe(false);
});

test('the gate opens by itself after ten minutes of a confirmed portal, and reports few of its skips', async () => {
  await hear('portal_confirmed');
  expect([1, 2, 3].map(() => portal.noteGateSkip('schedule_reconnect'))).toEqual([true, false, false]);
  await pass(600_000);
  expect(portal.holdsBack('issue_connect_ticket')).toBe(true);
  expect(fired('captive-portal-js-state').map(({ skip_count }) => skip_count)).toEqual([1, 4]);
  await pass(1);
  expect([portal.holdsBack('issue_connect_ticket'), portal.getPhase()]).toEqual([false, 'idle']);
});

test('a pause that is refused or fails may be asked for again after five seconds', async () => {
  engine.playNext('captivePortalPauseAck', { answer: 'true' }, { fails: 'busy' });
  session.close.mockRejectedValueOnce(new Error('x'.repeat(200)));
  await hear('portal_confirmed');
  for (let request = 0; request < 3; request += 1) {
    expect(await hear('pause_request', 'pause_request')).toBe('confirmed');
    await pass(5_000);
  }
  expect(openUrl).not.toHaveBeenCalled();
  expect(await hear('pause_request')).toBe('paused');
  expect(outcomes()).toEqual(['pause refused_ack', 'pause refused_ack', 'pause fail', 'pause ok']);
  expect(fired('captive-portal-js-state')[2]?.detail).toHaveLength(120);
});

test.each(['acknowledgement', 'close'])('a pause that is abandoned during its %s goes no further', async (wait) => {
  if (wait === 'close') session.close.mockImplementation(() => sleep(1_000));
  else engine.playNext('captivePortalPauseAck', { delayMs: 1_000 });
  expect(await hear('portal_confirmed', 'pause_request')).toBe('pausing');
  portal.abandonPause('stop');
  await pass(1_000);
  expect([portal.getPhase(), outcomes()]).toEqual(['idle', []]);
  expect(session.close).toHaveBeenCalledTimes(wait === 'close' ? 1 : 0);
});

test('a resume that was given up changes nothing when it fails later', async () => {
  session.resumeFromCaptivePortal.mockImplementation(() => sleep(1_000).then(() => Promise.reject(new Error('late'))));
  expect(await hear('pause_confirmed', 'resume_request')).toBe('resuming');
  expect(portal.isGateActive()).toBe(false);
  await hear('resume_giveup');
  await pass(1_000);
  expect([portal.getPhase(), outcomes()]).toEqual(['idle', []]);
});

test('a resume that goes on failing is tried less and less, and anew when the user comes back', async () => {
  session.resumeFromCaptivePortal.mockRejectedValue(new Error('no ticket'));
  const tries = () => session.resumeFromCaptivePortal.mock.calls.length;
  portal.ensureSubscribed();
  await hear('pause_confirmed', 'resume_request');
  await pass(600_000);
  expect([tries(), jest.getTimerCount()]).toEqual([5, 0]);
  changeAppState('active');
  await pass(2_000);
  expect([tries(), jest.getTimerCount()]).toEqual([7, 1]);
  portal.endPause('connect_by_hand');
  expect(jest.getTimerCount()).toBe(0);
});

test("in the foreground the answer to the system's notice is carried out, and each failed resume is retried once", async () => {
  async function comeBack(): Promise<string> {
    changeAppState('background');
    changeAppState('active');
    await pass(0);
    return portal.getPhase();
  }
  engine.playNext('captivePortalConsumePendingAction', { answer: 'pause_login' }, { fails: 'busy' });
  portal.ensureSubscribed();
  portal.ensureSubscribed();
  await pass(0);
  expect([await comeBack(), outcomes()]).toEqual(['paused', ['pause ok']]);

  session.resumeFromCaptivePortal.mockRejectedValueOnce(new Error('one')).mockRejectedValueOnce(new Error('two'));
  await hear('resume_request');
  expect([await comeBack(), await comeBack(), await comeBack()]).toEqual(['paused', 'idle', 'idle']);
  expect(outcomes().slice(1)).toEqual(['resume fail', 'resume fail', 'resume ok']);
});
