/*
 * Checks process binding against a mocked native part on fake timers: what is reported, the 30 s
 * cooldown, and how a bind behaves beside a slow bind or an unbind. The module under test keeps
 * its state between tests, so an unbind before each one clears the cooldown.
 */
import { fired } from '@/tests/fixtures/fired-markers';
import { native } from '@/tests/platform/native-modules';
import { sleep } from '@/utils/common/clock';
import { bindProcessToVpnNetwork, unbindProcessFromNetwork } from './process-binding';

jest.mock('@/utils/fire-marker', () => ({ fireMarker: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const nativeBind = jest.fn<Promise<unknown>, []>();
const bind = () => bindProcessToVpnNetwork({ trigger: 'up' });
const unbind = () => unbindProcessFromNetwork({ trigger: 'down' });
const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);

beforeEach(async () => {
  jest.useFakeTimers();
  // Without a native part the unbind still resets the cooldown, but starts no sleep that would
  // hang on the fake timers. The mocks are reset after it, which drops the warning it logs.
  native.box = null;
  await unbind();
  jest.resetAllMocks();
  nativeBind.mockResolvedValue({ applied: true, sdkInt: 36, allNetworkCount: 2 });
  native.box = { bindProcessToVpnNetwork: nativeBind, unbindProcessFromNetwork: () => sleep(100) };
});
afterEach(() => jest.useRealTimers());

test.each([
  [async () => ({ applied: true, allNetworkCount: 2 }), 'to-network-applied', { allNetworkCount: 2 }],
  [async () => ({ applied: 'yes', error: 'no vpn' }), 'failed', { error: 'no vpn' }],
  [() => Promise.reject(new Error('denied')), 'failed', { error: 'denied' }],
])('a bind is reported, and followed by no other for 30 s (%#)', async (answer, outcome, fields) => {
  nativeBind.mockImplementationOnce(answer);
  expect(await bindProcessToVpnNetwork({})).toMatchObject({ applied: outcome !== 'failed', ...fields });
  // The cooldown runs from the start of the bind: after 29,999 ms the next is still refused, at
  // 30,000 it goes through.
  await pass(29_999);
  expect(await bind()).toBeNull();
  expect(fired(`android16-bind-process-${outcome}`)).toEqual([{ trigger: 'unknown', ...fields }]);
  await pass(1);
  expect(await bind()).toMatchObject({ applied: true });
});

test('a missing native part begins no cooldown, and a slow bind keeps others out beyond it', async () => {
  const { box } = native;
  native.box = null;
  expect(await bind()).toBeNull();
  native.box = box;
  nativeBind.mockImplementationOnce(() => sleep(40_000));
  void bind();
  // The cooldown ended at 30 s, so only the bind still running can refuse this one.
  await pass(35_000);
  expect(await bind()).toBeNull();
  await pass(5_000);
  expect(nativeBind).toHaveBeenCalledTimes(1);
});

test.each([
  ['runs after it, whatever the cooldown', () => undefined, 2],
  ['is dropped when the tunnel goes down again', unbind, 1],
])('a bind that is asked during an unbind %s', async (_, meanwhile, binds) => {
  // Starts a cooldown that would refuse the bind at 100 ms, had the unbind not cleared it.
  await bind();
  void unbind();
  void bind();
  void meanwhile();
  await pass(99);
  expect(nativeBind).toHaveBeenCalledTimes(1);
  await pass(1);
  expect(nativeBind).toHaveBeenCalledTimes(binds);
});
