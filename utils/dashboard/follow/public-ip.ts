/*
 * Has the public address asked for again once a tunnel may have a different exit, in one of two
 * ways. A first connect, an adoption, a network reconnect or a reported other exit arms a watch,
 * which is given a test for whether the address is still missing. A switch, or a node other than
 * the one asked for, forgets the address and asks anew after a delay. Answers come back through
 * the watched inputs to settle, which closes the watch's attempt.
 */
import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { createPublicIpRefetchWatch, VPN609_PUBLICIP_REFETCH_MARKER } from '@/utils/probes/cleanup';
import { NO_PUBLIC_IP } from '@/utils/probes/public-ip';
import { vedo } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../context';
import type { OpenedTunnel } from '../events';
import { isTunnelInFlux } from '../rebuild/busy';
import { isSwitch } from '../rebuild/roads';
import { isConnected } from '../state';

const PUBLIC_IP_REFETCH_DELAY_MS = 5_000;

/** A young tunnel may carry nothing yet when its address is asked for. It is asked again once it does. */
export function createPublicIpFollower(context: DashboardContext) {
  const { store, clock, inputs, events, rebuild } = context;
  const publicIpRefetchTimer = createTimerSlot(clock);
  let armed = { at: 0, origin: '' };
  let prev = NO_PUBLIC_IP;

  function note(reason: string, result: string, times: object): void {
    const data = { reason, origin: armed.origin, prev, prev_missing: prev === NO_PUBLIC_IP, result, ...times };
    logApp('info', `${VPN609_PUBLICIP_REFETCH_MARKER} reason=${reason} result=${result}`, data);
  }

  const watch = createPublicIpRefetchWatch({
    ...clock,
    lastMainPoolAvailableAtMs: () => vedo().getLastMainPoolAvailableAtMs(),
    // An address that is still loading does not count as missing, and neither does one that is
    // absent while the tunnel is down or in flux.
    isStillMissing() {
      const { ip, isLoading } = inputs.get().publicIp;
      return ip === NO_PUBLIC_IP && !isLoading && store.get().isVpnConnected && !isTunnelInFlux(context);
    },
    onRefetch(reason, times) {
      const { publicIp } = inputs.get();
      // Kept from before the refetch, because settle logs its result later, when the inputs
      // already hold the new address.
      prev = publicIp.ip;
      note(reason, 'pending', times);
      publicIp.refetchOnce();
    },
  });

  function armVpn609PublicIpRefetch(origin: 'first_connect' | 'adopted' | 'net_reconnect' | 'ge_fallthrough'): void {
    armed = { at: clock.now(), origin };
    watch.start(armed.at, null, origin === 'net_reconnect' || origin === 'ge_fallthrough');
  }

  function settle(): void {
    const { ip, isLoading, error } = inputs.get().publicIp;
    const isKnown = ip !== NO_PUBLIC_IP;
    // No address and no error means that no answer has come yet, so the watch is left as it is. A
    // known address counts as resolved even if an error is set beside it.
    if (isLoading || (!isKnown && !error)) return;
    const reason = watch.settle();
    if (reason) note(reason, isKnown ? 'resolved' : 'failed', { since_connect_ms: clock.now() - armed.at });
    if (!isKnown) watch.noteFailed(clock.now());
  }

  /** The tunnel has another exit, whose address is asked for in a moment; `announce` is called then. */
  function refetchPublicIpSoon(announce?: () => void): void {
    // Taken now and not inside the timer, so that a stop during the five seconds is noticed. It
    // then silences announce only; the address is still fetched while a tunnel is shown.
    const stoppedBy = rebuild.watchForStop();
    inputs.get().publicIp.forget();
    publicIpRefetchTimer.set(PUBLIC_IP_REFETCH_DELAY_MS, () => {
      // A stop may have failed, and the tunnel that is still up has an address to show.
      if (!store.get().isVpnConnected) return;
      if (!stoppedBy()) announce?.();
      inputs.get().publicIp.refetch();
    });
  }

  // The order matters: a net_reconnect arms the watch even when hasOtherExit is set. An opening
  // that asked for node A and landed on B, with neither of these, ends in the delayed refetch.
  function followTunnel({ road, nodeId, askedNodeId, hasOtherExit }: OpenedTunnel): void {
    if (road === 'first_connect' || road === 'net_reconnect') armVpn609PublicIpRefetch(road);
    else if (hasOtherExit) armVpn609PublicIpRefetch('ge_fallthrough');
    else if (isSwitch(road) || nodeId !== askedNodeId) refetchPublicIpSoon();
  }

  const start = (): Stop =>
    stopAll(
      events.on('opened', followTunnel),
      events.on('adopted', () => armVpn609PublicIpRefetch('adopted')),
      events.on('rebuildBegan', ({ road }) => isSwitch(road) && watch.cancel()),
      inputs.watch(({ publicIp: { ip, error, isLoading } }) => `${ip} ${error} ${isLoading}`, settle),
      store.watch(isConnected, (isUp) => isUp || watch.cancel()),
      watch.cancel,
      publicIpRefetchTimer.clear,
    );

  return { refetchPublicIpSoon, start };
}
