/*
 * Runs the reservation code against a local service and checks what arrives there, with the link
 * opener, the build channel and the logger mocked. Events are sent in the background, so a call
 * can return before its event lands; the tests therefore poll the service's list or the logger's
 * calls before they compare. A new service for each test keeps one test's events out of the next.
 */
import { openUrl } from '@/platform/open-url';
import { RESERVATION_URL } from '@/settings/reservation';
import { joinLocalService } from '@/tests/fixtures/local-service';
import { until } from '@/tests/fixtures/until';
import type { LocalService } from '@/tools/service';
import { logApp } from '@/utils/logger';
import { openReservation, trackStoreReservation } from './reservation';

jest.mock('@/platform/open-url', () => ({ openUrl: jest.fn() }));
jest.mock('@/platform/updates', () => ({ updates: { channel: '' } }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn(), logger: { logApi: jest.fn(async () => undefined) } }));

const EVENT = 'POST /api/client/veltrane/event';
const source = 'veltrane_pilot';
const deviceId = expect.stringMatching(/^[0-9A-F]{8}$/);

let service: LocalService;
/**
 * A function, because every test gets a new service and each poll must read the list afresh.
 */
const events = () => service.state.reports.clientEvents;

beforeEach(async () => {
  jest.clearAllMocks();
  service = await joinLocalService();
});
afterEach(() => service.close());

test('a click opens the chat and reaches the service', async () => {
  await openReservation();
  expect(openUrl).toHaveBeenCalledWith(RESERVATION_URL);
  await until(() => events().length > 0);
  expect(events()).toEqual([{ eventType: 'reservation_click', deviceId, payload: { source } }]);
});

test("the store's event names the build and the time, and leaves empty what it was not told", async () => {
  trackStoreReservation({ plan: 'yearly' });
  await until(() => events().length > 0);
  // A missing or unreadable time makes `toISOString` throw. Otherwise the comparison below holds
  // only if the report already had this exact ISO form and its payload carries the same instant.
  const occurredAt = new Date(String(events()[0]?.['occurredAt'])).toISOString();
  const build = { app_version: '1.0.0', channel: 'unknown' };
  const payload = { source, plan: 'yearly', campaign: '', ...build, timestamp: occurredAt };
  expect(events()).toEqual([{ eventType: 'reservation_button_clicked', deviceId, occurredAt, payload }]);
});

test('a service out of reach and a link that nothing opens are only logged', async () => {
  service.faults.set(EVENT, { transport: 'reset' });
  jest.mocked(openUrl).mockRejectedValueOnce(new Error('no app'));
  await openReservation();
  expect(logApp).toHaveBeenCalledWith('warn', 'veltrane reservation openURL failed', { error: 'no app' });
  const lost = 'veltrane reservation event track failed';
  // The failed link is logged by the time `openReservation` settles, but nothing there awaits the
  // event, so its log entry has to be waited for.
  await until(() => jest.mocked(logApp).mock.calls.some(([, message]) => message === lost));
  expect(logApp).toHaveBeenCalledWith('warn', lost, { error: expect.any(String) });
});
