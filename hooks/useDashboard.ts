/*
 * Ties one dashboard object, kept for the component's life, to React. Its store drives the
 * redraws, while the results of the other hooks go back into it as inputs after each render. React
 * runs layout effects before passive ones, so the inputs are in place when `show` is first called.
 */
import { useFocusEffect, useRouter } from 'expo-router';
import { useCallback, useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import type { DashboardInputs } from '@/utils/dashboard';
import { dashboardOfSession } from '@/utils/dashboard/session';
import { useAuth } from './useAuth';
import { useNodeLatency } from './useNodeLatency';
import { usePublicIP } from './usePublicIP';
import { useToastOverlay } from './useToastOverlay';
import { useVersionCheck } from './useVersionCheck';
import { useWarmResumeUi } from './useWarmResumeUi';

/** Binds a screen to the dashboard of the session: hooks go in, and what a layout draws from comes out. */
export function useDashboard() {
  const [dashboard] = useState(dashboardOfSession);
  const { store, actions } = dashboard;
  const state = useSyncExternalStore(store.subscribe, store.get);
  const { isVpnConnected } = state;

  useVersionCheck();
  const { showToast, ...toast } = useToastOverlay();
  const auth = useAuth();
  const inputs: DashboardInputs = {
    ...auth,
    warmResume: useWarmResumeUi(),
    publicIp: usePublicIP(isVpnConnected),
    latencies: useNodeLatency(isVpnConnected),
    router: useRouter(),
    showToast,
  };
  // Having no dependency list, this runs after every committed render.
  useLayoutEffect(() => dashboard.inputs.set(inputs));
  useEffect(() => dashboard.show(), [dashboard]);
  useFocusEffect(
    useCallback(() => {
      // The callback is memoised because a new one would make `useFocusEffect` report a blur and a
      // focus at each render.
      actions.follow.handleFocus();
      return actions.follow.handleBlur;
    }, [actions]),
  );
  return { sources: { state, inputs, actions }, toast };
}
