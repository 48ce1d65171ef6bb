import { logApp } from '@/utils/logger';
import { createPublicIpRefetchWatch, VPN609_PUBLICIP_REFETCH_MARKER } from '@/utils/probes/cleanup';
import { NO_PUBLIC_IP } from '@/utils/probes/public-ip';
import { vedo } from '@/utils/tunnel/engine';
import type { Flow } from '../context';

/** A young tunnel may carry nothing yet when its address is asked for. It is asked again once it does. */
export const publicIpFlow: Flow<'armVpn609PublicIpRefetch' | 'settlePublicIpRefetch' | 'cancelPublicIpRefetch'> = ({
  store,
  held,
  clock,
  inputs,
}) => {
  let armed = { at: 0, origin: '' };
  let prev = NO_PUBLIC_IP;

  function note(reason: string, result: string, times: object): void {
    const data = { reason, origin: armed.origin, prev, prev_missing: prev === NO_PUBLIC_IP, result, ...times };
    logApp('info', `${VPN609_PUBLICIP_REFETCH_MARKER} reason=${reason} result=${result}`, data);
  }

  const watch = createPublicIpRefetchWatch({
    ...clock,
    lastMainPoolAvailableAtMs: () => vedo().getLastMainPoolAvailableAtMs(),
    isStillMissing() {
      const { ip, isLoading } = inputs.get().publicIp;
      const { isVpnConnected, memberSwitchTarget } = store.get();
      return ip === NO_PUBLIC_IP && !isLoading && isVpnConnected && !held.switchLatch && memberSwitchTarget === null;
    },
    onRefetch(reason, times) {
      const { publicIp } = inputs.get();
      prev = publicIp.ip;
      note(reason, 'pending', times);
      publicIp.refetchOnce();
    },
  });

  return {
    armVpn609PublicIpRefetch(origin) {
      armed = { at: clock.now(), origin };
      watch.start(armed.at, null, origin !== 'first_connect');
    },

    settlePublicIpRefetch() {
      const { ip, isLoading, error } = inputs.get().publicIp;
      const isKnown = ip !== NO_PUBLIC_IP;
      if (isLoading || (!isKnown && !error)) return;
      const reason = watch.settle();
      if (reason) note(reason, isKnown ? 'resolved' : 'failed', { since_connect_ms: clock.now() - armed.at });
      if (!isKnown) watch.noteFailed(clock.now());
    },

    cancelPublicIpRefetch: watch.cancel,
  };
};
