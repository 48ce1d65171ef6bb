/*
 * Watches the network for one arming and starts the connect at most once. A usable network starts
 * a debounce, its end asks for a fresh reading, and a usable reading goes through the preflight to
 * the connect; a return to the foreground skips the debounce and reads at once. Firing and
 * cancelling share one teardown, whose flag stops timers, readings and events that come late. The
 * state belongs to a single arming, so arming again takes a new watch.
 */
import { guarded } from '@/utils/common/guarded';
import { createTimerSlot } from '@/utils/common/timers';
import type { MemberAutoRecoverOptions, Network } from './options';

export const MEMBER_AUTO_RECOVER_TTL_MS = 120_000;
/**
 * It is also the pause before a busy owner is asked again.
 */
export const MEMBER_AUTO_RECOVER_DEBOUNCE_MS = 1_500;

type Trigger = 'initial' | 'netinfo' | 'foreground';
type Reading = Network | null;

/** A reading from inside a tunnel says nothing of the network below it. */
export function isMemberAutoRecoverNetUsable(network: Network | null | undefined): boolean {
  // Unknown counts as unusable: a null reading or a null isConnected fails the strict comparison.
  // Reachability is not asked, so connected wifi passes even when isInternetReachable is false.
  return network?.isConnected === true && network.type !== 'none' && network.type !== 'vpn';
}

/** One arming: it waits for a usable network until it fires or is cancelled. After that none of its callbacks acts. */
export function createWatch(nodeId: number | null, options: MemberAutoRecoverOptions, onEnd: () => void) {
  const { clock } = options;
  const armedAt = clock.now();
  let isOver = false;
  let hasSeenNetwork = false;
  // Without this flag an "active" event does nothing. It is set when the watch starts in the
  // background, when the app leaves, and when a step is dropped because the app is not in front.
  let isDeferredToForeground = false;
  let unsubscribe: (() => void) | null = null;
  const debounce = createTimerSlot(clock);
  const expiry = createTimerSlot(clock);

  const sinceArm = () => ({ since_arm_ms: Math.max(0, clock.now() - armedAt) });
  const report = (fields: Record<string, unknown>) => guarded(() => options.onMarker('member_auto_recover', fields));

  function reportNetwork(network: Reading, action: string): void {
    const { type = null, isConnected = null, isInternetReachable = null } = network ?? {};
    const fields = { type, isConnected, isInternetReachable, action, ...sinceArm() };
    guarded(() => options.onMarker('member_netinfo_evt', fields));
  }

  function tearDown(): void {
    // Set before the callbacks below, so that whatever they trigger finds the watch already ended.
    isOver = true;
    onEnd();
    debounce.clear();
    expiry.clear();
    if (unsubscribe) guarded(unsubscribe);
  }

  function cancel(reason: string): void {
    if (isOver) return;
    tearDown();
    report({ outcome: 'cancelled', reason, nodeId, ...sinceArm() });
  }

  /** The expiry's timer stands still in the background, so the clock is asked too. */
  function hasEnded(): boolean {
    // Exactly 120,000 ms is still in time here; from 120,001 on the arming is cancelled.
    if (clock.now() - armedAt > MEMBER_AUTO_RECOVER_TTL_MS) cancel('expired');
    return isOver;
  }

  function mayGoOn(): boolean {
    if (hasEnded()) return false;
    if (options.isForeground()) return true;
    // The step is dropped, not kept: the next "active" event starts over with a new reading.
    isDeferredToForeground = true;
    return false;
  }

  function fire(trigger: Trigger, network: Reading): void {
    if (!mayGoOn()) return;
    // A preflight that throws becomes a reason to give up, so the watch ends instead of asking
    // again.
    const refusal = guarded(options.preflight, 'preflight_error');
    if (refusal === 'busy') {
      reportNetwork(network, 'wait_busy');
      // The reading is not reused. The debounce leads back through confirm, which reads the
      // network again and keeps the trigger, until the owner is free or the arming expires.
      return startDebounce(trigger);
    }
    if (refusal) return cancel(refusal);
    // Ends the watch before the owner is called, so the owner can arm anew from within onFire and
    // no later event can fire a second time.
    tearDown();
    report({ outcome: 'fired', trigger, nodeId, ...sinceArm() });
    options.onFire(nodeId);
  }

  function whenRead(reading: Promise<Reading>, failedAction: string, judge: (network: Reading) => void): void {
    void reading.then(
      (network) => {
        if (!isOver) judge(network);
      },
      () => {
        if (!isOver) reportNetwork(null, failedAction);
      },
    );
  }

  function confirm(trigger: Trigger): void {
    if (!mayGoOn()) return;
    // A fetchState that throws at once is read as null and reported as not usable; one that
    // rejects is reported as failed. Either way the watch stays armed for the next event.
    whenRead(guarded(options.fetchState, Promise.resolve(null)), 'recheck_failed', (network) => {
      if (isMemberAutoRecoverNetUsable(network)) fire(trigger, network);
      else reportNetwork(network, 'recheck_not_usable');
    });
  }

  function startDebounce(trigger: Trigger): void {
    debounce.set(MEMBER_AUTO_RECOVER_DEBOUNCE_MS, () => confirm(trigger));
  }

  function deferToForeground(): void {
    debounce.clear();
    isDeferredToForeground = true;
  }

  function checkInForeground(): void {
    isDeferredToForeground = false;
    if (hasEnded()) return;
    // A debounce that is still running would ask for a second reading beside this one.
    debounce.clear();
    // The async wrapper turns a throw into a rejection, so here both kinds of failure end as
    // fg_fetch_failed.
    const read = async () => options.fetchState();
    whenRead(read(), 'fg_fetch_failed', (network) => {
      if (!isMemberAutoRecoverNetUsable(network)) return reportNetwork(network, 'fg_not_usable');
      reportNetwork(network, 'fg_usable');
      fire('foreground', network);
    });
  }

  function hearFirst(network: Network): void {
    hasSeenNetwork = true;
    // A usable network heard in the background is also just "initial": no timer starts, and the
    // return to the foreground reads anew.
    if (!isMemberAutoRecoverNetUsable(network) || !options.isForeground()) return reportNetwork(network, 'initial');
    reportNetwork(network, 'initial_usable');
    startDebounce('initial');
  }

  function hear(network: Network): void {
    if (isOver) return;
    if (!hasSeenNetwork) return hearFirst(network);
    if (!isMemberAutoRecoverNetUsable(network)) {
      // The word has to be chosen before the debounce is cleared, as isSet tells whether there was
      // one to stop.
      reportNetwork(network, debounce.isSet() ? 'debounce_reset' : 'not_usable');
      debounce.clear();
    } else if (options.isForeground()) {
      reportNetwork(network, 'debounce');
      startDebounce('netinfo');
    } else {
      reportNetwork(network, 'background_wait');
      deferToForeground();
    }
  }

  return {
    cancel,

    start(): void {
      const foreground = options.isForeground();
      isDeferredToForeground = !foreground;
      report({ outcome: 'armed', nodeId, ttl_ms: MEMBER_AUTO_RECOVER_TTL_MS, foreground });
      expiry.set(MEMBER_AUTO_RECOVER_TTL_MS, () => cancel('expired'));
      // A cancel during subscribe, for example from a listener called at once, comes before the
      // teardown knows how to unsubscribe. That is why the end is checked again below and the
      // subscription released there.
      unsubscribe = guarded(() => options.subscribe(hear), null);
      if (!unsubscribe) cancel('no_netinfo');
      else if (isOver) guarded(unsubscribe);
    },

    onAppStateChange(appState: string): void {
      // Other app states change nothing, so a running debounce goes on through them.
      if (appState === 'background') deferToForeground();
      else if (appState === 'active' && isDeferredToForeground) checkInForeground();
    },
  };
}

export type Watch = ReturnType<typeof createWatch>;
