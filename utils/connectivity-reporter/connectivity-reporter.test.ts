import { stored } from '@/tests/platform/key-value';
import { apiFetch } from '@/utils/api-interceptor';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logger } from '@/utils/logger';
import { flushConnectivityQueue, getConnectivityQueueSize, reportConnectivity, reportExperiment, reportSlowProxyDrop } from '.';

jest.mock('@/utils/api-interceptor', () => ({ apiFetch: jest.fn() }));

const post = jest.mocked(apiFetch);
const logged = jest.spyOn(logger, 'logApp').mockResolvedValue(true);
const token = jest.spyOn(tokenManager, 'getBearerToken');
const sentBodies = () => post.mock.calls.map(([, body]) => body);
const warnings = () => logged.mock.calls.filter(([level]) => level === 'warn').map(([, message, data]) => [message, data]);

beforeEach(() => {
  jest.useFakeTimers({ now: 0 });
  jest.clearAllMocks();
  post.mockResolvedValue(undefined);
  token.mockResolvedValue('token');
});

test('an event goes out once a session is there', async () => {
  token.mockResolvedValueOnce(null).mockRejectedValueOnce(new Error('locked'));
  reportConnectivity({ eventType: 'connect_fail', nodeId: 7, ...{ platform: 'other' } });
  await jest.advanceTimersByTimeAsync(400);
  expect(sentBodies()).toEqual([
    { clientEventId: expect.stringMatching(/^[\da-f-]{36}$/), eventType: 'connect_fail', nodeId: 7, platform: 'android' },
  ]);
  expect(logged).toHaveBeenCalledWith('info', expect.stringContaining('(waited 400ms)'), expect.anything());
});

test('it is dropped after eight seconds without a session, and when the backend fails', async () => {
  token.mockResolvedValue(null);
  reportConnectivity({ eventType: 'connect_success' });
  await jest.advanceTimersByTimeAsync(9_000);
  expect(post).not.toHaveBeenCalled();
  expect(warnings()).toEqual([[expect.stringContaining('drop event'), expect.objectContaining({ waitedMs: 8_000 })]]);

  token.mockResolvedValue('token');
  post.mockRejectedValue(new Error('no route'));
  reportConnectivity({ eventType: 'connect_success' });
  await jest.advanceTimersByTimeAsync(0);
  expect(warnings()[1]).toEqual([expect.stringContaining('best-effort drop'), expect.objectContaining({ error: 'no route' })]);
});

test('reasons are made safe for the error code only', async () => {
  reportExperiment({ nodeId: 1, experimentId: 'EXP', variant: 'dns google:late', outcome: 'x'.repeat(70) });
  reportSlowProxyDrop({ nodeId: 1, outboundTagBefore: 'a', latencyMs: 5, reason: 'a|b:c d' });
  reportSlowProxyDrop({ nodeId: 1, outboundTagBefore: 'a', latencyMs: 5, reason: ' ' });
  await jest.advanceTimersByTimeAsync(0);
  expect(sentBodies()).toMatchObject([
    { errorCode: `experiment:EXP:dns_google_late:${'x'.repeat(64)}`, variant: 'dns google:late' },
    { errorCode: 'slow_proxy:a_b_c_d', fromOutbound: 'a', toOutbound: '' },
    { errorCode: 'slow_proxy:latency_threshold_3x' },
  ]);
});

test('events of an older version arrive one by one where batches are refused, and the rest is kept', async () => {
  const entries = ['a', 'b', 'c'].map((clientEventId) => ({ clientEventId, attempts: 0, payload: { nodeId: 1 } }));
  stored.set('connectivity-reporter-queue-v1', JSON.stringify(entries));
  post.mockRejectedValueOnce(Object.assign(new Error('bad'), { status: 400 })).mockResolvedValueOnce(undefined);
  post.mockRejectedValueOnce(new Error('gone'));
  await flushConnectivityQueue();
  expect(sentBodies()).toMatchObject([{ events: [{}, {}, {}] }, { clientEventId: 'a' }, { clientEventId: 'b' }]);
  expect(await getConnectivityQueueSize()).toBe(2);
});
