import { connectionManager } from '.';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

test('without an access token there is nothing to refresh, and a pause withdraws the question', async () => {
  jest.useFakeTimers();
  const first = connectionManager.ensureFreshAccessToken({ reason: 'resume' });
  await jest.advanceTimersByTimeAsync(1_000);
  expect(await first).toMatchObject({ outcome: 'no_token' });
  await connectionManager.disconnect();
  const second = connectionManager.ensureFreshAccessToken({ reason: 'resume' });
  connectionManager.pause();
  expect(await second).toMatchObject({ outcome: 'refresh_failed', remainingSecBefore: null });
  jest.useRealTimers();
});
