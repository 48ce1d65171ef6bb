import { within } from '@/utils/common/deadline';
import { logApp } from '@/utils/logger';
import { getPlainNetwork } from '@/utils/network-state';
import { isNativeServiceRunning } from './native-service';
import { unbindProcessFromNetwork } from './process-binding';
import type { Run } from './run';

const NETWORK_ANSWER_MS = 1_000;
/** By then the phone no longer takes a tunnel of our own that has ended for one that is up. */
const SURELY_GONE_MS = 2_500;

async function hasOtherVpn(run: Run): Promise<boolean> {
  if ((await run.wait(isNativeServiceRunning())) !== false) return false;
  const reading = getPlainNetwork()?.fetch() ?? Promise.resolve(null);
  return (await run.wait(within(reading.catch(() => null), NETWORK_ANSWER_MS, null)))?.type === 'vpn';
}

/** Whoever has started another app's VPN wants that one. Ours waits for the next check, or for a tap. */
export async function givesWayToOtherVpn(run: Run): Promise<boolean> {
  if (!(await hasOtherVpn(run))) return false;
  await run.sleep(SURELY_GONE_MS);
  if (!(await hasOtherVpn(run))) return false;
  logApp('info', '[ReconnectManager] another VPN has the phone', { state: run.supervision.state });
  run.supervision.episode.standBack();
  // Bound to that VPN, the app's own requests would all fail once it has ended.
  void unbindProcessFromNetwork({ trigger: 'other_vpn' });
  return true;
}
