import { DEVELOPMENT_ROUTES } from '@/settings/development';
import { joinAsMember } from '@/tests/fixtures/signed-in-member';
import { until } from '@/tests/fixtures/until';
import { logApp } from '@/utils/logger';
import { showToast } from '@/utils/notices/toast';
import { reportConnectivity } from '.';

jest.mock('@/utils/notices/toast', () => ({ showToast: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn(), logger: { logApi: jest.fn() } }));

const isDropped = () => jest.mocked(logApp).mock.calls.some(([, message]) => message.includes('best-effort drop'));

test('the service takes an event, and the member never hears of one that it refuses', async () => {
  const service = await joinAsMember();
  const { connectivityEvents } = service.state.reports;
  try {
    reportConnectivity({ eventType: 'connect_success', nodeId: 103, protocol: 'sk6' });
    await until(() => connectivityEvents.length > 0 || isDropped());
    expect(connectivityEvents[0]).toMatchObject({ eventType: 'connect_success', nodeId: 103 });

    service.faults.set(DEVELOPMENT_ROUTES.o, { refuse: 'BACKEND_TEMPORARY_FAILURE' });
    reportConnectivity({ eventType: 'connect_fail', nodeId: 103 });
    await until(isDropped);
    expect(showToast).not.toHaveBeenCalled();
  } finally {
    await service.close();
  }
});
