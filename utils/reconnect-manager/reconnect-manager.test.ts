import { startSimulatedEngine } from '@/tests/platform/simulated-engine';
import { fireMarker } from '@/utils/fire-marker';
import { mobileResumeCoordinator } from '@/utils/tunnel/resume-coordinator';
import { reconnectManager } from '.';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

beforeEach(() => {
  jest.useFakeTimers();
  jest.clearAllMocks();
});
afterEach(() => jest.useRealTimers());

test.each([
  [{}, 'applied', { sdkInt: 34 }],
  [{ answer: 'ok' }, 'failed', { error: 'native_returned_non_object' }],
  [{ fails: { message: 'no network' } }, 'failed', { error: 'no network' }],
])('a stop withdraws waiting work and releases the network, once at a time: %j', async (play, outcome, fields) => {
  startSimulatedEngine().play('unbindProcessFromNetwork', play);
  const work = jest.fn();
  void mobileResumeCoordinator.schedule('control_plane', 'work', work);
  reconnectManager.stop();
  reconnectManager.stop();
  await jest.advanceTimersByTimeAsync(1_000);
  expect(work).not.toHaveBeenCalled();
  expect(jest.mocked(fireMarker).mock.calls).toEqual([
    [`android16-unbind-process-from-network-${outcome}`, { trigger: 'reconnect-manager:stop', ...fields }],
  ]);
});
