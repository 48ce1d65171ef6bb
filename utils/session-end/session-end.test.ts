/*
 * Runs both ways of closing the tunnel at a session's end against a fake engine and a fake notice
 * to the service. The status variable decides the outcome: "disconnected" lets a close succeed,
 * "connected" makes it reject. Fake timers let the notice's time limit pass without real waiting.
 */
import { native } from '@/tests/platform/native-modules';
import { connectionManager } from '@/utils/connection-manager';
import { provideEngine, type TunnelEngine } from '@/utils/tunnel/engine';
import { closeLateTunnel, closeVpnForSessionEnd, setMemberDisconnectNotifier } from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const notify = jest.fn<Promise<void>, [reason: string]>(async () => undefined);
const cancelRenewWake = jest.fn(async () => undefined);
const closeWithOutcome = jest.fn(async () => ({ stage: 'clean', elapsedMs: 1, message: '' }));
let status = 'disconnected';

beforeEach(() => {
  jest.useFakeTimers();
  // Forgets the recorded calls but keeps the default implementations, so notify still resolves.
  jest.clearAllMocks();
  status = 'disconnected';
  native.box = {};
  native.timerWindow = { cancelRenewWake };
  provideEngine({ closeWithOutcome, getStatus: async () => status } as unknown as TunnelEngine);
  setMemberDisconnectNotifier(notify);
});
afterEach(() => jest.useRealTimers());

test('callers at the same time share one stop and one notice; later ones run again', async () => {
  // The second call gets the promise of the first, so its own reason is never sent.
  await Promise.all([closeVpnForSessionEnd('explicit_logout'), closeVpnForSessionEnd('password_reset')]);
  expect(closeWithOutcome).toHaveBeenCalledTimes(1);
  expect(cancelRenewWake).toHaveBeenCalledWith('session_end');
  expect(notify.mock.calls).toEqual([['session_end:explicit_logout']]);
  await closeVpnForSessionEnd('password_reset');
  expect(notify).toHaveBeenLastCalledWith('session_end:password_reset');
});

test('the next session gets a close of its own, even while the service still hears of the last one', async () => {
  // This notice never settles, so the first close stays pending after its tunnel is down. The
  // shared run is released before the service is told, which lets the second call stop the tunnel
  // again.
  notify.mockImplementationOnce(() => new Promise(() => undefined));
  void closeVpnForSessionEnd('explicit_logout');
  // One second is below the notice limit of three, so the first close is still waiting.
  await jest.advanceTimersByTimeAsync(1_000);
  await closeVpnForSessionEnd('token_expired_invalid_refresh');
  expect(closeWithOutcome).toHaveBeenCalledTimes(2);
});

test('a late tunnel is closed without touching the connection of the next session', async () => {
  const disconnect = jest.spyOn(connectionManager, 'disconnect');
  const ended = closeLateTunnel('explicit_logout');
  // Checked before any await: the disconnect must go out in the same turn, while the connection is
  // still that of the ended session.
  expect(disconnect).toHaveBeenCalledTimes(1);
  await ended;
  expect([disconnect.mock.calls.length, closeWithOutcome.mock.calls.length]).toEqual([1, 1]);
});

test('a tunnel that stays up fails the close, and the service hears nothing', async () => {
  status = 'connected';
  // The failed stop leaves close before it gets to tellService, so no notice goes out.
  await expect(closeVpnForSessionEnd('explicit_logout')).rejects.toThrow(
    'native VPN stop not verified after session end (explicit_logout): STATUS_UNCONFIRMED',
  );
  expect(notify).not.toHaveBeenCalled();
});

test.each([
  ['fails', () => Promise.reject(new Error('offline')), 0],
  [
    'fails at once',
    () => {
      // Thrown in the call itself, with no promise to reject; it is caught because the call stands
      // inside the try.
      throw new Error('no token');
    },
    0,
  ],
  ['never settles', () => new Promise<void>(() => undefined), 3_000],
])('a notice that %s does not hold up the member', async (_, notice, waitMs) => {
  notify.mockImplementationOnce(notice);
  const settled = jest.fn();
  void closeVpnForSessionEnd('explicit_logout').then(settled);
  // For the hanging notice the wait equals its limit of 3,000 ms; the failing ones need no time to
  // pass.
  await jest.advanceTimersByTimeAsync(waitMs);
  expect(settled).toHaveBeenCalled();
});
