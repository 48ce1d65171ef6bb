import { openDashboard, pass } from '@/tests/fixtures/dashboard';
import { contents } from '@/tests/platform/files';
import { apiFetch } from '@/utils/api-interceptor';
import { logger } from '@/utils/logger';

const SECRET_NAME = /token|password|uuid|publicKey|shortId/i;

/** The texts under names of credentials and keys, however deep. */
function secretsIn(value: unknown, name = ''): string[] {
  if (typeof value === 'string') return SECRET_NAME.test(name) ? [value] : [];
  if (typeof value !== 'object' || value === null) return [];
  return Object.entries(value).flatMap(([key, item]) => secretsIn(item, Array.isArray(value) ? name : key));
}

test('a whole session, with its failures, leaves no credential in a log file or on the console', async () => {
  jest.useFakeTimers();
  const printed = [jest.spyOn(console, 'log'), jest.spyOn(console, 'warn'), jest.spyOn(console, 'error')];
  contents.clear();
  const { actions, service, close } = await openDashboard();
  await pass(4_500);
  actions.handleKeloConnect();
  await pass(20_000);
  service.state.devices.expireAccessTokens();
  const calls = ['/api/v1/account/profile', '/api/missing'].map((path) => apiFetch(path, { password: 'hunter-22' }));
  void Promise.allSettled(calls);
  await pass(5_000);
  void actions.handleUserDisconnect();
  await pass(3_000);
  for (const fault of [{ refuse: 'NOT_FOUND' }, { transport: 'refused' } as const]) {
    service.faults.set('/api/*', fault);
    actions.handleKeloConnect();
    await pass(30_000);
  }
  close();
  await logger.flush();

  const secrets = secretsIn(service.bodies);
  const files = Array.from(contents.values(), (bytes) => new TextDecoder().decode(bytes));
  const text = [...files, JSON.stringify(printed.map((print) => print.mock.calls))].join('\n');
  expect(secrets.length).toBeGreaterThan(20);
  expect(text).toContain('API 請求失敗');
  expect(secrets.filter((secret) => text.includes(secret))).toEqual([]);
});
