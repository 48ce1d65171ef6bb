import { changeNetwork, noteTunnel } from '@/tests/platform/network-state';
import { armMemberReconnect, disarmMemberReconnect } from './network-change';

const pass = jest.advanceTimersByTimeAsync;
const moveTo = (type: string) => changeNetwork({ type, isConnected: type !== 'none' });

beforeEach(() => {
  jest.useFakeTimers({ now: 0, doNotFake: ['nextTick', 'queueMicrotask'] });
  moveTo('wifi');
  noteTunnel(true);
});
afterEach(() => {
  disarmMemberReconnect();
  noteTunnel(false);
  jest.useRealTimers();
});

test.each([
  ['wifi cellular', [2_000]],
  ['wifi cellular wifi cellular', [3_000]],
  ['wifi none cellular', [2_500]],
  ['cellular none cellular', []],
  ['wifi unknown cellular', []],
])('networks %s, half a second apart, trigger at %j', async (types, expected) => {
  const triggers: number[] = [];
  armMemberReconnect(() => triggers.push(-1));
  armMemberReconnect(() => triggers.push(Date.now()));
  for (const type of types.split(' ')) {
    moveTo(type);
    await pass(500);
  }
  await pass(5_000);
  expect(triggers).toEqual(expected);
});

test('a disarm drops the change that is being waited out, and all later ones', async () => {
  const handler = jest.fn();
  armMemberReconnect(handler);
  ['wifi', 'cellular'].forEach(moveTo);
  disarmMemberReconnect();
  ['wifi', 'cellular'].forEach(moveTo);
  await pass(5_000);
  expect(handler).not.toHaveBeenCalled();
});
