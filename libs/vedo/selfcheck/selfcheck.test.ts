/*
 * Drives the self-check on fake timers with scripted connections and a switchable network, and
 * reads the results from one shared listener mock. Passes begin 3,000, 8,000 and 15,000 ms after
 * the open, and each takes two answers from the script. The expected times follow from that, plus
 * 40 ms for a scripted answer or 5,000 ms for silence.
 */
import { native, type OpenTunnelTcp } from '@/tests/platform/native-modules';
import { changeNetwork } from '@/tests/platform/network-state';
import { cancelVpnProbes } from '@/utils/probes/scope';
import { createTunSelfcheck } from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

/** Connections that end with "connect", "silence" or an error, one after the other; the last way stays. */
function tcpThat(...answers: readonly string[]) {
  let turn = 0;
  const destroyed = jest.fn();
  const openTcp: OpenTunnelTcp = () => {
    const answer = answers[Math.min(turn++, answers.length - 1)] ?? 'silence';
    return {
      on: (event: string, listener: (error: Error) => void) => {
        const said = answer === 'connect' ? 'connect' : 'error';
        // Silence fires no event, so the attempt ends by its own timer. The connect listener
        // ignores the error it is handed.
        if (event === said && answer !== 'silence') setTimeout(listener, 40, new Error(answer));
      },
      destroy: destroyed,
    };
  };
  return { openTcp, destroyed };
}

const report = jest.fn();
const owner = {};

function openedTunnel(openTcp: OpenTunnelTcp | null) {
  // Has to be in place before noteOpened, which fetches the opener at once.
  native.tunnelTcp = () => openTcp;
  const selfcheck = createTunSelfcheck();
  selfcheck.setTunTcpSelfcheckListener(owner, report);
  selfcheck.noteLoad();
  selfcheck.noteOpened('open', 'first_connect');
  return selfcheck;
}

beforeEach(() => {
  jest.useFakeTimers();
  jest.clearAllMocks();
  changeNetwork({ isConnected: true });
});
afterEach(() => jest.useRealTimers());

/**
 * The three texts differ in what follows the time limit. With nothing after it the kind is
 * timeout; a refusal is matched first, although the limit is named too; the unreachable network
 * fits no pattern and becomes "other".
 */
const TIMED_OUT = 'failed to connect to /1.1.1.1 (port 443) from /172.19.0.1 (port 40000) after 5000ms';
const REFUSED = `${TIMED_OUT}: isConnected failed: ECONNREFUSED (Connection refused)`;
const UNREACHABLE = `${TIMED_OUT}: connect failed: ENETUNREACH (Network is unreachable)`;

// In the second row the first pass uses up two refusals and the second meets "connect", hence
// 8,040. In the last row a single "other" in the second pass rules out "broken", though the third
// pass is silent again.
test.each([
  ['ok', ['connect'], 3_040],
  ['ok', [REFUSED, REFUSED, REFUSED, 'connect'], 8_040],
  ['broken', ['silence'], 20_000],
  ['broken', [REFUSED, 'Connection reset by peer', 'connect timed out', TIMED_OUT], 15_040],
  ['unknown', ['silence', 'silence', UNREACHABLE, 'silence'], 20_000],
])('%s: connections end with %j', async (verdict, answers, totalMs) => {
  openedTunnel(tcpThat(...answers).openTcp);
  // Stopping one millisecond short pins the exact moment of the report.
  await jest.advanceTimersByTimeAsync(totalMs - 1);
  expect(report).not.toHaveBeenCalled();
  await jest.advanceTimersByTimeAsync(1);
  const numbers = { openSeq: 1, loadSeq: 1, latestOpenSeq: 1, latestLoadSeq: 1 };
  const finding = { verdict, totalMs, aborted: false, unavailable: false, path: 'open', origin: 'first_connect' };
  expect(report).toHaveBeenCalledWith(expect.objectContaining({ ...finding, ...numbers }));
});

test('an app that slept through the check does not hurry its passes', async () => {
  openedTunnel(tcpThat(REFUSED).openTcp);
  // Moves the clock but not the running timers. The first pass still starts after 3,000 ms and the
  // later gaps count from it, so the third is not due before 15,000. Counted from the open, all
  // three would be over soon after 3,000.
  jest.setSystemTime(Date.now() + 60_000);
  await jest.advanceTimersByTimeAsync(14_000);
  expect(report).not.toHaveBeenCalled();
});

test('a network that goes away proves nothing against the tunnel', async () => {
  openedTunnel(tcpThat('silence').openTcp);
  await jest.advanceTimersByTimeAsync(9_000);
  // The second pass runs from 8,000 to 13,000 and asks for the network at its end, while it is
  // gone. Its return at 14,000 does not restore the verdict.
  changeNetwork({ isConnected: false });
  await jest.advanceTimersByTimeAsync(5_000);
  changeNetwork({ isConnected: true });
  await jest.advanceTimersByTimeAsync(6_000);
  expect(report).toHaveBeenCalledWith(expect.objectContaining({ verdict: 'unknown' }));
});

test.each([1_000, 4_000])('the end of the tunnel after %i ms ends the check at once', async (afterMs) => {
  const { openTcp, destroyed } = tcpThat('silence');
  const selfcheck = openedTunnel(openTcp);
  await jest.advanceTimersByTimeAsync(afterMs);
  selfcheck.noteLoad();
  cancelVpnProbes();
  await jest.advanceTimersByTimeAsync(0);
  expect(report).toHaveBeenCalledWith(expect.objectContaining({ verdict: 'unknown', aborted: true, latestLoadSeq: 2 }));
  // At 1,000 ms the check is still waiting for its first pass and has opened nothing; at 4,000
  // both connections of that pass are open and must be closed.
  expect(destroyed).toHaveBeenCalledTimes(afterMs > 3_000 ? 2 : 0);
});

test('without raw connections it says so; one owner at a time hears of it', async () => {
  openedTunnel(() => {
    throw new TypeError('the native part is missing');
  });
  // The opener throws only when the first pass calls it, at 3,000 ms; a null opener, as below, is
  // reported without any wait.
  await jest.advanceTimersByTimeAsync(3_000);
  expect(report).toHaveBeenCalledWith(expect.objectContaining({ verdict: 'unknown', unavailable: true }));
  report.mockClear();

  const selfcheck = openedTunnel(null);
  await jest.advanceTimersByTimeAsync(0);
  expect(report).toHaveBeenLastCalledWith(expect.objectContaining({ verdict: 'unknown', unavailable: true }));
  selfcheck.runTunTcpSelfcheckNow('foreground_recheck');
  await jest.advanceTimersByTimeAsync(0);
  const again = { path: 'foreground_recheck', origin: 'first_connect', openSeq: 1 };
  expect(report).toHaveBeenLastCalledWith(expect.objectContaining(again));

  expect(selfcheck.clearTunTcpSelfcheckListener({})).toBe(false);
  expect(selfcheck.ownsTunTcpSelfcheckListener(owner)).toBe(true);
  expect(selfcheck.clearTunTcpSelfcheckListener(owner)).toBe(true);
  selfcheck.runTunTcpSelfcheckNow('foreground_recheck');
  await jest.advanceTimersByTimeAsync(0);
  // The two calls are the open and the first recheck; the last run finds no listener.
  expect(report).toHaveBeenCalledTimes(2);
});
