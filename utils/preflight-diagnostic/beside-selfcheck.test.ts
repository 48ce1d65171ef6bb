/*
 * Checks that the tunnel self-check still reports a slow tunnel as working when other TCP probes
 * compete with it for connection slots. A fake native socket, driven by Jest's clock, queues
 * attempts behind two slots, and two extra probes are timed to take slots shortly before the
 * self-check wants them.
 */
import { createTunSelfcheck } from '@/libs/vedo/selfcheck';
import { TCP_PROBE_TARGET_IP } from '@/settings/preflight';
import { native, type OpenTunnelTcp } from '@/tests/platform/native-modules';
import { changeNetwork } from '@/tests/platform/network-state';
import { sleep } from '@/utils/common/clock';
import { probeTcpConnect } from './tcp-probe';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

/** A phone's two threads, behind a slow tunnel that reaches one address only. */
function twoAttemptsAtATime(connectMs: number): OpenTunnelTcp {
  const freeAt = [0, 0];
  return (host, _port, timeoutMs) => {
    const connects = host === TCP_PROBE_TARGET_IP && connectMs <= timeoutMs;
    // Takes the slot that frees up first and waits for it if it is still busy. A failing attempt
    // holds its slot for its whole timeout.
    const startsAt = Math.max(Date.now(), freeAt.sort((one, other) => one - other).shift() ?? 0);
    const endsAt = startsAt + (connects ? connectMs : timeoutMs);
    freeAt.push(endsAt);
    const on = (event: string, listener: (error: Error) => void) => {
      if (event === (connects ? 'connect' : 'error')) setTimeout(listener, endsAt - Date.now(), new Error('timed out'));
    };
    return { on, destroy: () => undefined };
  };
}

test('attempts that begin just before the passes of the self-check do not make a slow tunnel look broken', async () => {
  jest.useFakeTimers();
  changeNetwork({ isConnected: true });
  const open = twoAttemptsAtATime(4_500);
  native.tunnelTcp = () => open;
  const report = jest.fn();
  const selfcheck = createTunSelfcheck();
  selfcheck.setTunTcpSelfcheckListener({}, report);
  selfcheck.noteOpened('open', 'first_connect');
  // Given a free slot, the first probe holds it from 2,900 to 7,400 ms and the second from 14,950
  // to 19,450 ms. Their own results do not matter here.
  for (const at of [2_900, 14_950]) void sleep(at).then(() => probeTcpConnect(TCP_PROBE_TARGET_IP, 443));

  await jest.advanceTimersByTimeAsync(30_000);
  // Exactly one report, so neither an extra verdict nor a missing one passes.
  expect(report.mock.calls).toEqual([[expect.objectContaining({ verdict: 'ok' })]]);
});
