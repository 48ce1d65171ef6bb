import { logApp } from '@/utils/logger';
import { createEgressFallthrough } from './egress-fallthrough';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const outcomes = () => jest.mocked(logApp).mock.calls.map(([, , data]) => (data as { outcome: string }).outcome);

test('profiles leave the dead legs out once a rebuild took place, until the next connect', async () => {
  const egress = createEgressFallthrough();
  await egress.fallThrough();
  expect(egress.isGoogleEgressRouteSuppressed()).toBe(false);

  egress.setMemberGeFallthroughHandler(async () => egress.isGoogleEgressRouteSuppressed());
  await Promise.all([egress.fallThrough(), egress.fallThrough()]);
  expect(egress.isGoogleEgressRouteSuppressed()).toBe(true);
  egress.resetGoogleEgressFailoverState();
  expect(egress.isGoogleEgressRouteSuppressed()).toBe(false);

  for (const handler of [async () => false, () => Promise.reject(new Error('no ticket'))]) {
    egress.setMemberGeFallthroughHandler(handler);
    await egress.fallThrough();
    expect(egress.isGoogleEgressRouteSuppressed()).toBe(false);
  }
  expect(outcomes()).toEqual(['applied', 'failed', 'failed']);
});
