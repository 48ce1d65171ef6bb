import { statusLabel, type StatusProps } from '@/utils/dashboard/legacy/view';

import { StatusLine } from './StatusLine';

const UNTOLD = { isInitialSyncing: false, isNetworkOffline: false, softValidationState: 'idle' } as const;

/** The status line alone. It knows nothing of the network, of checks or of a warm resume. */
export function StatusBar({ isVpnConnected, ...status }: StatusProps & { isVpnConnected: boolean }) {
  const label = statusLabel({ ...status, ...UNTOLD, isConnected: isVpnConnected }, 'idle');
  return <StatusLine {...status} label={label} />;
}
