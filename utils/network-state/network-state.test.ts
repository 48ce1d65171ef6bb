/*
 * Plays short scripts of network and tunnel changes against a simulated phone, then checks what a
 * listener heard, what the cached type says and what a fetch answers. Each word of a script goes
 * through `play`, which either lets time pass or changes the simulated network, so the order of
 * the words is the order of events. The load test needs no phone timers: it moves its own `now` by
 * hand.
 */
import { changeAppState } from '@/tests/platform/app-state';
import { changeNetwork, networkState, noteTunnel } from '@/tests/platform/network-state';
import { startPhoneTimers } from '@/tests/platform/timers';
import { systemClock } from '@/utils/common/clock';
import { createNetworkBridge } from './bridge';

const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);

/** A number lets so many ms pass, and any other word is the kind of network below the tunnel. */
async function play(step: string): Promise<void> {
  // A word such as "wifi" gives NaN and falls through to the branches below; so would "0", which
  // is why no script uses it.
  if (Number(step)) await pass(Number(step));
  else if (step === 'open' || step === 'end') noteTunnel(step === 'open');
  else changeNetwork({ type: step, isConnected: step !== 'none' });
}

describe('beside our own tunnel', () => {
  beforeEach(async () => {
    startPhoneTimers();
    // The tunnel has been open for a second before a test creates its bridge.
    for (const step of ['wifi', 'open', '1000']) await play(step);
  });
  afterEach(async () => {
    // A row may have left the app in the background, and waiting timers should run out while the
    // clock is still fake.
    changeAppState('active');
    await pass(1_000);
    jest.useRealTimers();
  });

  // The rows with 499 and 500 mark the limit: in the foreground a loss without the tunnel is heard
  // after 500 ms and not before.
  test.each([
    ['active', 'none 9000 wifi', 'no wifi, wifi'],
    ['active', 'none 9000 cellular', 'no wifi, cellular'],
    ['active', 'end 1000 open 1000 end 1000', ''],
    ['background', 'end 1000 open 1000 end 1000', ''],
    ['active', 'end 100 cellular 1000', 'no none, cellular'],
    ['active', 'none 9000 end 100 wifi 1000', 'no wifi, wifi'],
    ['active', 'end 1000 none 499', ''],
    ['active', 'end 1000 none 500', 'no none'],
    ['background', 'end 1000 none 9000', ''],
    ['background', 'end 1000 none 9000 wifi', 'no none, wifi'],
  ])('in the %s, "%s" is heard as "%s"', async (appState, steps, expected) => {
    const { getNetInfoModule, getCachedNetworkType } = createNetworkBridge(() => networkState);
    const heard: string[] = [];
    const stop = getNetInfoModule()?.addEventListener(({ type, isConnected }) => {
      heard.push(isConnected ? type : `no ${type}`);
    });
    await pass(0);
    // `splice(0)` also empties the list, so the first reading does not count towards `expected`.
    expect([heard.splice(0), getCachedNetworkType()]).toEqual([['wifi'], 'wifi']);
    changeAppState(appState);
    for (const step of steps.split(' ')) await play(step);
    expect(heard.join(', ')).toBe(expected);
    stop?.();
    // A stopped listener hears nothing more, yet the cached type still follows the network.
    await play('ethernet');
    expect([heard.join(', '), getCachedNetworkType()]).toEqual([expected, 'ethernet']);
  });

  test('a question in the moment after its end finds the network that is still there', async () => {
    const service = createNetworkBridge(() => networkState).getNetInfoModule();
    await pass(0);
    await play('end');
    expect(await service?.fetch()).toMatchObject({ type: 'wifi', isConnected: true });
    await play('none');
    await pass(500);
    expect(await service?.fetch()).toMatchObject({ type: 'none', isConnected: false });
  });
});

test('a failed load is tried again after 200, 400, … ms and given up after 30 s', () => {
  let now = 1_000;
  const load = jest.fn(() => {
    throw new Error('no native part');
  });
  const { getNetInfoModule: get } = createNetworkBridge(load, { ...systemClock, now: () => now });
  const attemptsAfter = (ms: number) => {
    now += ms;
    expect(get()).toBeNull();
    return load.mock.calls.length;
  };
  expect([0, 199, 1, 399, 1].map(attemptsAfter)).toEqual([1, 1, 2, 2, 3]);
  // The earlier steps add up to 600 ms, so this one lands on exactly 30 s, where a last attempt is
  // still made.
  expect(attemptsAfter(29_400)).toBe(4);
  expect(attemptsAfter(60_000)).toBe(4);

  const { getNetInfoModule: recovered } = createNetworkBridge(() => networkState);
  expect(recovered()).toBe(recovered());
});
