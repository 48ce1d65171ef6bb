import { push, type PushListener } from '@/platform/push';
import { updates } from '@/platform/updates';
import { changeAppState } from '@/tests/platform/app-state';
import { stored } from '@/tests/platform/key-value';
import { emitNative, native } from '@/tests/platform/native-modules';
import { keepAwake, startPhoneTimers } from '@/tests/platform/timers';
import { reportConnectivity } from '@/utils/connectivity-reporter';
import { fireMarker, receiveNativeFireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { reportLogs } from '@/utils/logs/report';
import { failedResult, getMemberTicketConfig, type MemberApiResult } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';
import { runCarrierInfoProbeAndLog } from '@/utils/telemetry/carrier';
import { scheduleDailyReport } from './daily-report';
import { relayStartPhases } from './native-engine';
import { listenForNotifications } from './notifications';
import { fireRestartMarkers } from './restart-markers';
import { checkForScriptUpdate } from './script-update';
import { startLaunchWork } from './start';
import { emitPhase4StartupBanner } from './startup-banner';

jest.useFakeTimers();
jest.mock('./join', () => ({ joinServices: jest.fn() }));
jest.mock('@/utils/connectivity-reporter', () => ({ reportConnectivity: jest.fn() }));
jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn(), receiveNativeFireMarker: jest.fn() }));
jest.mock('@/utils/logs/report', () => ({ reportLogs: jest.fn(async () => undefined) }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));
jest.mock('@/utils/member-auth-retry', () => ({ callWithMemberAuth: jest.fn() }));
jest.mock('@/utils/telemetry/carrier', () => ({ runCarrierInfoProbeAndLog: jest.fn() }));
jest.mock('@/platform/push', () => ({ push: { onTapped: jest.fn(), onReceived: jest.fn() } }));
jest.mock('@/platform/updates', () => ({ updates: { isEnabled: true, check: jest.fn(), fetch: jest.fn() } }));

const NOW = 1_800_000_000_000;
const STANDS: MemberApiResult = { ok: true, httpStatus: 200, data: {}, errorCode: null, code: 0, msg: '' };

beforeEach(() => {
  jest.clearAllMocks();
  jest.mocked(callWithMemberAuth).mockResolvedValue(STANDS);
  jest.setSystemTime(NOW);
  jest.spyOn(console, 'log').mockImplementation(() => undefined);
});

describe('a notification', () => {
  const revoked = { type: 'member_session_revoked', version: 1 };
  const lastListener = (method: 'onTapped' | 'onReceived') =>
    jest.mocked(push as NonNullable<typeof push>)[method].mock.lastCall?.[0] as PushListener;

  const HOUR = 3_600_000;
  let noticeAt = NOW;
  // One test's notices are long ago for the next.
  beforeEach(() => jest.setSystemTime((noticeAt += 2 * HOUR)));
  afterEach(() => jest.advanceTimersByTimeAsync(HOUR));

  it.each([
    ['onTapped', revoked, 1, 0],
    ['onReceived', revoked, 1, 0],
    ['onTapped', { ...revoked, version: 2 }, 0, 1],
    ['onReceived', { type: 'news' }, 0, 0],
    ['onTapped', undefined, 0, 1],
  ] as const)('%s with %j has the service asked once, or leads to the dashboard', async (method, data, questions, visits) => {
    const openDashboard = jest.fn();
    listenForNotifications(openDashboard);
    lastListener(method)(data);
    if (questions > 0) lastListener(method)(data);
    await jest.advanceTimersByTimeAsync(0);
    expect(jest.mocked(callWithMemberAuth).mock.calls).toEqual(questions ? [[getMemberTicketConfig]] : []);
    expect(openDashboard).toHaveBeenCalledTimes(visits);
  });

  it('is heard before the first screen is drawn', () => {
    const stop = startLaunchWork({ openDashboard: jest.fn() });
    lastListener('onReceived')(revoked);
    stop();
    expect(callWithMemberAuth).toHaveBeenCalledTimes(1);
  });

  describe('in the background, where timers stand still', () => {
    const asked = jest.mocked(callWithMemberAuth);
    const NO_SESSION = failedResult('NO_MEMBER_TOKEN');
    const refusal = (status: number, code: number | null) => ({ ...failedResult(`HTTP_${status}`, status), code });
    let release = (): void => undefined;

    beforeEach(() => {
      startPhoneTimers({ now: noticeAt });
      native.timerWindow = {
        openTimerWindow: async () => {
          release = keepAwake();
          return 1;
        },
        closeTimerWindow: async () => release(),
      };
      changeAppState('background');
      listenForNotifications(jest.fn());
    });
    afterEach(() => {
      changeAppState('active');
      native.timerWindow = null;
      jest.useFakeTimers();
    });

    /** When the service was asked, in seconds after the notice. */
    async function questions(): Promise<number[]> {
      const times: number[] = [];
      const answers = asked.getMockImplementation();
      asked.mockImplementation((call) => {
        times.push((Date.now() - noticeAt) / 1000);
        return answers?.(call) ?? Promise.resolve(STANDS);
      });
      lastListener('onReceived')(revoked);
      await jest.advanceTimersByTimeAsync(HOUR);
      return times;
    }

    it.each([
      ['the service has answered', [failedResult('TIMEOUT'), refusal(503, 503), refusal(403, null), STANDS], [0, 15, 45, 105]],
      ['the sign-in has ended', [refusal(401, 401), NO_SESSION], [0, 15]],
      ['the service has refused the call itself', [refusal(403, 403)], [0]],
    ])('has it asked until %s', async (_, answers, times) => {
      const left = [...answers];
      asked.mockImplementation(async () => left.shift() ?? STANDS);
      expect(await questions()).toEqual(times);
    });

    it('leaves the phone in peace after half an hour without an answer', async () => {
      asked.mockResolvedValue(failedResult('NETWORK_ERROR'));
      expect(await questions()).toEqual([0, 15, 45, 105, 225, 465, 705, 945, 1_185, 1_425, 1_665]);
    });

    it('has it asked at once for a later notice, also when the questions about the first stand still', async () => {
      native.timerWindow = null;
      lastListener('onReceived')(revoked);
      await jest.advanceTimersByTimeAsync(HOUR);
      lastListener('onReceived')(revoked);
      expect(asked).toHaveBeenCalledTimes(2);
    });

    it('has it asked once a minute at most, however many notices come', async () => {
      for (let notices = 0; notices < 1_000; notices += 1) {
        lastListener('onReceived')(revoked);
        await jest.advanceTimersByTimeAsync(100);
      }
      await jest.advanceTimersByTimeAsync(HOUR);
      expect(asked).toHaveBeenCalledTimes(3);
    });
  });

  it('is heard while the app has no screen, and once when it has one again', () => {
    const release = jest.fn();
    jest.mocked(push as NonNullable<typeof push>).onReceived.mockReturnValueOnce(release);
    listenForNotifications(jest.fn())();
    expect(release).not.toHaveBeenCalled();
    listenForNotifications(jest.fn());
    expect(release).toHaveBeenCalledTimes(1);
  });
});

describe('the daily report', () => {
  const DAY = 86_400_000;
  const runAt = NOW + 300_000;

  it.each([
    ['never sent', null, true],
    ['sent within a day', runAt - DAY + 1, false],
    ['sent a day ago', runAt - DAY, true],
    ['stored under a clock that ran ahead', runAt + 1, true],
    ['stored as no number', 'soon', true],
  ])('that was %s', async (_, last, sent) => {
    stored.clear();
    if (last !== null) stored.set('last_daily_health_report', String(last));
    scheduleDailyReport();
    await jest.advanceTimersByTimeAsync(300_000);
    expect(reportLogs).toHaveBeenCalledTimes(sent ? 1 : 0);
    expect(stored.get('last_daily_health_report')).toBe(String(sent ? runAt : last));
  });

  it('is due again at the next start when it could not be sent', async () => {
    stored.clear();
    jest.mocked(reportLogs).mockRejectedValueOnce(new Error('offline'));
    scheduleDailyReport();
    await jest.advanceTimersByTimeAsync(300_000);
    expect(stored.size).toBe(0);
  });
});

describe('what the ended process left behind', () => {
  const markers = (state: unknown) => {
    fireRestartMarkers(state);
    return Object.fromEntries(jest.mocked(fireMarker).mock.calls) as Record<string, Record<string, unknown>>;
  };

  it.each([
    [{ exitReemitPending: true, lastSessionId: 'a' }, 'will_reemit'],
    [{ lastSessionId: 'a' }, 'no_pending_but_session_persisted'],
    [null, 'no_state'],
  ])('%j reads as %s', (state, path) => {
    expect(markers(state)['sprint43-exit-reemit-state-read']).toMatchObject({ reemit_path: path });
  });

  it.each([
    [0, 'unknown'],
    [NOW - 59_999, 'under_60s'],
    [NOW - 60_000, '60s_10m'],
    [NOW - 600_000, 'over_10m'],
    [NOW + 1, 'unknown'],
  ])('an exit captured at %d is %s old', (exitCapturedAtMs, bucket) => {
    const fired = markers({ exitReemitPending: true, exitCapturedAtMs });
    expect(fired['sprint42-app-exit-reason-reemit']).toMatchObject({ reemit_age_bucket: bucket, exit_process_class: 'main' });
  });

  it.each([
    [499, '0_500'],
    [500, '500_3000'],
    [9_999, '3000_15000'],
    [10_000, undefined],
  ])('an engine closed %d ms ago counts as %s', (age, bucket) => {
    const fired = markers({ lastCloseAtMs: NOW - age, lastSessionId: '0123456789' });
    const expected = bucket && { ms_since_last_close_bucket: bucket, last_session_id_head: '01234567' };
    expect(fired['sprint38-libbox-close-restart-detection']).toEqual(expected && expect.objectContaining(expected));
  });
});

it('passes on the phases of an engine start and nothing else', () => {
  native.box = {};
  const tag = 'android-box-start-phase-timing';
  const stop = relayStartPhases();
  emitNative('VPNLifecycle', { event: 'fire_marker', tag, ctx: { phase: 'open' } });
  emitNative('VPNLifecycle', { event: 'fire_marker', tag: 'android-vpn-start' });
  emitNative('VPNLifecycle', null);
  stop();
  emitNative('VPNLifecycle', { event: 'fire_marker', tag });
  expect(jest.mocked(receiveNativeFireMarker).mock.calls).toEqual([[tag, { phase: 'open', attempt: 'none' }]]);
});

it('fetches newer scripts, unless the screen tree has gone meanwhile', async () => {
  const { check, fetch } = jest.mocked(updates);
  const settle = () => jest.advanceTimersByTimeAsync(0);
  check.mockResolvedValue({ isAvailable: true, manifest: { id: 1 } });
  fetch.mockRejectedValue(new Error('offline'));

  checkForScriptUpdate()();
  await settle();
  expect(fetch).not.toHaveBeenCalled();

  checkForScriptUpdate();
  await settle();
  expect(fetch).toHaveBeenCalledTimes(1);
  expect(logApp).toHaveBeenLastCalledWith('warn', 'OTA check failed', { error: 'offline' });
});

it('names the features of the build to the backend once a process, unless forced', () => {
  const event = { nodeId: 0, eventType: 'phase4_features_check', errorCode: 'phase4:1111:android' };
  expect(emitPhase4StartupBanner()).toEqual(emitPhase4StartupBanner());
  expect(jest.mocked(reportConnectivity).mock.calls).toEqual([[event]]);
  emitPhase4StartupBanner({ force: true });
  expect(reportConnectivity).toHaveBeenCalledTimes(2);
});

it('reports a start once a process, however often the app is opened in it, and goes on relaying while no screen is drawn', async () => {
  native.box = {};
  for (let openings = 0; openings < 2; openings += 1) {
    const stop = startLaunchWork({ openDashboard: jest.fn() });
    await jest.advanceTimersByTimeAsync(0);
    stop();
  }
  expect(jest.mocked(runCarrierInfoProbeAndLog).mock.calls).toEqual([[{ trigger: 'cold-start' }]]);
  emitNative('VPNLifecycle', { event: 'fire_marker', tag: 'android-box-start-phase-timing' });
  expect(receiveNativeFireMarker).toHaveBeenCalledTimes(1);
});
