import { useFocusEffect, useRouter } from 'expo-router';
import { useCallback, useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import { createDashboard, type DashboardInputs } from '@/utils/dashboard';
import { useAuth } from './useAuth';
import { useNetworkOnline } from './useNetworkOnline';
import { useNodeLatency } from './useNodeLatency';
import { usePublicIP } from './usePublicIP';
import { useToastOverlay } from './useToastOverlay';
import { useVersionCheck } from './useVersionCheck';
import { useWarmResumeUi } from './useWarmResumeUi';

/** Binds the dashboard's controller to its screen: hooks go in, and what a layout draws from comes out. */
export function useDashboard() {
  const [dashboard] = useState(() => createDashboard());
  const { store, actions } = dashboard;
  const state = useSyncExternalStore(store.subscribe, store.get);
  const { isVpnConnected } = state;

  useVersionCheck();
  const { showToast, ...toast } = useToastOverlay();
  const auth = useAuth();
  const { isOnline, type: networkType } = useNetworkOnline();
  const inputs: DashboardInputs = {
    ...auth,
    isOnline,
    networkType,
    warmResume: useWarmResumeUi(),
    publicIp: usePublicIP(isVpnConnected),
    latencies: useNodeLatency(isVpnConnected),
    router: useRouter(),
    showToast,
  };
  useLayoutEffect(() => dashboard.inputs.set(inputs));
  useEffect(() => dashboard.start(), [dashboard]);
  useFocusEffect(
    useCallback(() => {
      actions.follow.handleFocus();
      return actions.follow.handleBlur;
    }, [actions]),
  );
  return { sources: { state, inputs, actions }, toast };
}
