import { useEffect, useState } from 'react';
import type { NetworkReading } from '@/platform/network-state';
import { getNetInfoModule } from '@/utils/network-state';

interface NetworkOnline {
  isOnline: boolean;
  /** "wifi", "cellular", "ethernet", "none" and others; "unknown" when the system does not tell. */
  type: string;
}

/** Whether the phone has a network. Only a plain "no" counts as offline. */
export function useNetworkOnline(): NetworkOnline {
  const [online, setOnline] = useState<NetworkOnline>({ isOnline: true, type: 'unknown' });
  useEffect(() => {
    const network = getNetInfoModule();
    if (!network) return;
    const read = ({ isConnected, type }: NetworkReading) =>
      setOnline({ isOnline: isConnected !== false, type: type || 'unknown' });
    // The next change event brings what a failed reading did not.
    network.fetch().then(read, () => undefined);
    return network.addEventListener(read);
  }, []);
  return online;
}
