import { logApp } from '@/utils/logger';
import { isVpnUp } from '@/utils/network-state';
import { isTunnelGone, SURELY_GONE_MS } from '@/utils/tunnel/alive';
import { unbindProcessFromNetwork } from './process-binding';
import type { Run } from './run';

const hasOtherVpn = async (run: Run): Promise<boolean> =>
  (await run.wait(isTunnelGone())) && (await run.wait(isVpnUp()));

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
