import { systemClock } from '@/utils/common/clock';
import { createMemberAutoRecover, notifyMemberAutoRecoverLogout, type MemberAutoRecoverOptions } from '.';
import type { Network } from './options';

/**
 * The async variant lets promises settle between timers. The controller needs that, since it reads
 * the network through a promise after the debounce and before it fires.
 */
const pass = jest.advanceTimersByTimeAsync;
/**
 * Internet reachability is false throughout, so the tests that fire also show that this field does
 * not decide.
 */
const networkOf = (type: string): Network => ({ type, isConnected: type !== 'none', isInternetReachable: false });
const fail = (): never => {
  throw new Error('broken');
};

/** An armed controller, on a network that it has not heard of yet. */
function armed(changes: Partial<MemberAutoRecoverOptions> = {}, appState = 'active') {
  const listeners = new Set<(network: Network) => void>();
  const markers: Record<string, unknown>[] = [];
  const onFire = jest.fn();
  let network = networkOf('none');
  const recover = createMemberAutoRecover({
    clock: systemClock,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    // Reads the variable when called, so a recheck sees the network that was played last.
    fetchState: async () => network,
    isForeground: () => appState !== 'background',
    preflight: () => null,
    onFire,
    onMarker: (_, fields) => markers.push(fields),
    ...changes,
  });
  recover.arm({ nodeId: 7 });
  return {
    recover,
    markers,
    onFire,
    // Takes one word from each marker. The order matters: a cancelled marker has both a reason and
    // an outcome and reads as its reason, and a fired one reads as its trigger. Only "armed" falls
    // through to the outcome.
    story: () =>
      markers.map(({ action, reason, trigger, outcome }) => action ?? reason ?? trigger ?? outcome).join(' '),
    isReleased: () => !recover.isArmed() && listeners.size === 0 && jest.getTimerCount() === 0,
    /** Steps are kinds of network, states of the app, and waits in ms. */
    async play(steps: string): Promise<void> {
      for (const step of steps.split(' ')) {
        if (/^\d/.test(step)) {
          await pass(Number(step));
        } else if (['active', 'background'].includes(step)) {
          // The assignment runs before the call, so isForeground already gives the new state when
          // the controller hears of it.
          recover.onAppStateChange((appState = step));
          // Waiting 0 ms lets the reading that a return to the foreground starts settle before the
          // next step.
          await pass(0);
        } else {
          network = networkOf(step);
          listeners.forEach((listener) => listener(network));
        }
      }
    },
  };
}

beforeEach(() => jest.useFakeTimers({ now: 0 }));
afterEach(() => {
  // The sign-out comes first, while the fake timers that the controllers have set are still in
  // place.
  notifyMemberAutoRecoverLogout();
  jest.useRealTimers();
});

test('it connects once to the same node when the network has been back for 1.5 s, and lets go of all', async () => {
  const { play, markers, onFire, isReleased } = armed();
  // The cellular network comes at 5,000 ms, so the debounce ends at 6,500; 1,499 ms later it is
  // still 1 ms short.
  await play('none 5000 cellular 1499');
  expect(onFire).not.toHaveBeenCalled();
  await play('1 wifi 5000');
  expect(onFire.mock.calls).toEqual([[7]]);
  expect(markers).toEqual([
    { outcome: 'armed', nodeId: 7, ttl_ms: 120_000, foreground: true },
    { ...networkOf('none'), action: 'initial', since_arm_ms: 0 },
    { ...networkOf('cellular'), action: 'debounce', since_arm_ms: 5_000 },
    { outcome: 'fired', trigger: 'netinfo', nodeId: 7, since_arm_ms: 6_500 },
  ]);
  expect(isReleased()).toBe(true);
});

// The columns are the app state at arming, the steps, the words expected after "armed", and the
// number of connects. In the second row the first "none" stops a running debounce and the next
// finds none to stop, hence two different words. In the fourth, "active" does nothing because the
// app had never left.
test.each([
  ['active', 'wifi 1500', 'initial_usable initial', 1],
  ['active', 'wifi 1000 none none 5000', 'initial_usable debounce_reset not_usable', 0],
  ['active', 'vpn vpn 120000', 'initial not_usable expired', 0],
  ['active', 'none active 5000', 'initial', 0],
  ['active', 'wifi 1000 background 5000 active', 'initial_usable fg_usable foreground', 1],
  ['active', 'none background wifi 5000 active', 'initial background_wait fg_usable foreground', 1],
  ['background', 'none active wifi 1500', 'initial fg_not_usable debounce netinfo', 1],
  ['background', 'wifi 5000 active', 'initial fg_usable foreground', 1],
])('armed while %s, then %s: %s', async (appState, steps, expected, fires) => {
  const { play, story, onFire } = armed({}, appState);
  await play(steps);
  expect(story()).toBe(`armed ${expected}`);
  expect(onFire).toHaveBeenCalledTimes(fires);
});

test('an arming that ran out while the timers stood still does not fire in the foreground', async () => {
  const { play, story, isReleased } = armed({}, 'background');
  // Moves the clock without running timers, as when the app is suspended. The limit itself still
  // counts as in time, so it takes 1 ms more than 120,000.
  jest.setSystemTime(120_001);
  await play('wifi active');
  expect([story(), isReleased()]).toEqual(['armed initial expired', true]);
});

test('a busy owner is asked again every 1.5 s', async () => {
  // The checks come at 1,500 and 3,000 ms, both busy, and at 4,500, which is past the 4,000 and
  // fires.
  const { play, story, markers } = armed({ preflight: () => (Date.now() < 4_000 ? 'busy' : null) });
  await play('wifi 10000');
  expect(story()).toBe('armed initial_usable wait_busy wait_busy initial');
  expect(markers.at(-1)).toMatchObject({ since_arm_ms: 4_500 });
});

// The last column tells whether the controller stays armed. A failed reading keeps it waiting for
// the next event, while a refusal, a broken preflight or a missing subscription ends it. The two
// fetchState rows differ in throwing at once and in rejecting, which the recheck reports with
// different words.
test.each<[string, Partial<MemberAutoRecoverOptions>, boolean]>([
  ['initial_usable already_connected', { preflight: () => 'already_connected' }, false],
  ['initial_usable preflight_error', { preflight: fail }, false],
  ['no_netinfo', { subscribe: () => null }, false],
  ['no_netinfo', { subscribe: fail }, false],
  ['initial_usable recheck_not_usable fg_fetch_failed', { fetchState: fail }, true],
  ['initial_usable recheck_failed fg_fetch_failed', { fetchState: async () => fail() }, true],
])('it does not fire after %s', async (expected, changes, staysArmed) => {
  const { play, story, onFire, isReleased } = armed(changes);
  await play('wifi 1500 background active');
  expect([story(), isReleased()]).toEqual([`armed ${expected}`, !staysArmed]);
  expect(onFire).not.toHaveBeenCalled();
});

test('a log that fails does not keep it from firing', async () => {
  const { play, onFire } = armed({ onMarker: fail });
  await play('wifi 1500');
  expect(onFire).toHaveBeenCalled();
});

const slowly = (type: string) => () => new Promise<Network>((resolve) => setTimeout(resolve, 500, networkOf(type)));

test('a reading that comes after the app has left does not fire before it is back', async () => {
  const { play, story } = armed({ fetchState: slowly('wifi') });
  // The debounce ends at 1,500 ms and its reading arrives at 2,000, when the app has been away
  // since 1,600. Only the new reading, asked for on the return, may fire.
  await play('wifi 1600 background 5000 active 500');
  expect(story()).toBe('armed initial_usable fg_usable foreground');
});

test.each(['wifi', 'none'])('a reading of %s that an older arming asked for is ignored', async (type) => {
  const { recover, play, story } = armed({ fetchState: slowly(type) });
  // The reading is asked for at 1,500 ms and due at 2,000, so the arming at 1,600 overtakes it. A
  // usable one must not fire and an unusable one must not leave a marker.
  await play('wifi 1600');
  recover.arm({ nodeId: 8 });
  await play('5000');
  expect([story(), recover.isArmed()]).toEqual(['armed initial_usable rearmed armed', true]);
});

test('three rounds in ten minutes refuse the fourth, until the oldest has aged or the member has connected', () => {
  const { recover, markers } = armed();
  const armsAt = (now: number) => {
    jest.setSystemTime(now);
    recover.arm({ nodeId: 7 });
    return recover.isArmed();
  };
  for (const now of [0, 1_000, 2_000]) {
    expect(armsAt(now)).toBe(true);
    recover.noteRoundIssued();
  }
  // At 599,999 ms the round from 0 still counts. At 600,000 it is exactly as old as the window and
  // drops out, which leaves two.
  expect(armsAt(599_999)).toBe(false);
  expect(markers.at(-1)).toEqual({ outcome: 'cancelled', reason: 'round_cap', nodeId: 7, since_arm_ms: -1, rounds: 3 });
  expect(armsAt(600_000)).toBe(true);
  recover.noteRoundIssued();
  expect(armsAt(600_000)).toBe(false);
  recover.resetRounds();
  expect(armsAt(600_000)).toBe(true);
});

test('a sign-out cancels the controllers of all screens; afterwards only a decline has something to say', async () => {
  const [first, second] = [armed(), armed()];
  await first.play('wifi 1000');
  notifyMemberAutoRecoverLogout();
  expect([first.isReleased(), second.isReleased()]).toEqual([true, true]);
  // No watch is left, so this writes nothing, while the decline below reports with a null node and
  // -1 for the time.
  second.recover.cancel('unmount');
  second.recover.decline('version_too_old');
  expect(second.markers.slice(1)).toEqual([
    { outcome: 'cancelled', reason: 'logout', nodeId: 7, since_arm_ms: 1_000 },
    { outcome: 'cancelled', reason: 'version_too_old', nodeId: null, since_arm_ms: -1 },
  ]);
});
