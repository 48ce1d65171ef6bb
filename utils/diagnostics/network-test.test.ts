import { playService } from '@/tests/fixtures/played-service';
import { systemClock } from '@/utils/common/clock';
import { testSites } from './network-test';

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

test('any reply passes, whatever its status and its body, and silence fails after eight seconds', async () => {
  const { faults } = playService();
  faults.set('https://www.google.com/', { redirectTo: 'https://i.ytimg.com/' });
  faults.set('https://www.youtube.com/', { delayMs: 7_999, status: 503, body: 'x'.repeat(2_560) });
  faults.set('https://x.com/', { delayMs: 8_001 });
  faults.set('https://github.com/', { transport: 'tls' });
  faults.set('https://www.reddit.com/', { body: 'short', flow: 'stalled' });
  faults.set('https://redirector.googlevideo.com/', { body: 'short', headers: { 'content-length': 'unknown' } });

  const running = testSites(systemClock);
  await jest.advanceTimersByTimeAsync(8_000);
  expect((await running).slice(0, 6)).toEqual([
    { host: 'www.google.com', ok: true, code: 404, size: '1KB', latencyMs: 0 },
    { host: 'www.youtube.com', ok: true, code: 503, size: '3KB', latencyMs: 7_999 },
    { host: 'x.com', ok: false, code: null, latencyMs: null },
    { host: 'github.com', ok: false, code: null, latencyMs: null },
    { host: 'www.reddit.com', ok: true, code: 200, size: '1KB', latencyMs: 0 },
    { host: 'redirector.googlevideo.com', ok: true, code: 200, latencyMs: 0 },
  ]);
});
