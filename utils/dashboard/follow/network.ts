import type { NetworkReading } from '@/platform/network-state';
import type { Stop } from '@/utils/common/timers';
import { getNetInfoModule } from '@/utils/network-state';
import type { DashboardContext } from '../context';

/** Whether the phone has a network, and of which kind. Only a plain "no" counts as offline. */
export function followNetwork({ store }: DashboardContext): Stop {
  const read = ({ isConnected, type }: NetworkReading) =>
    store.set({ isOnline: isConnected !== false, networkType: type || 'unknown' });
  const network = getNetInfoModule();
  // The next change event brings what a failed reading did not.
  network?.fetch().then(read, () => undefined);
  return network?.addEventListener(read) ?? (() => undefined);
}
