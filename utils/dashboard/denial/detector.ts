/*
 * Joins the denial detector to the dashboard. The engine's lines and the events of the tunnel, the
 * network and the app flow into the detector, which answers with actions; these become a fetch, a
 * disconnect or a change of the notice. `runDetector` builds the parts, which share one detector
 * and one notice, and returns a single stop for all of them. The engine's handlers are in place
 * only between the opening and the closing of a tunnel, whereas the detector hears events for as
 * long as the work runs.
 */
import {
  clearApiRouteForMemberDenied,
  clearMemberRtApiMarkerContext,
  setMemberRtApiMarkerContext,
} from '@/utils/backend/fetch';
import { stopAll, type Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import {
  clearMemberNodeCooldownObserver,
  setMemberNodeCooldownObserver,
} from '@/utils/member-connection/node-cooldown';
import {
  createMemberRtDetector,
  createMemberRtLineHandler,
  formatMemberRtMarker,
  type MemberRtAction,
  type MemberRtDetector,
  type MemberRtMarker,
  type MemberRtNet,
} from '@/utils/member-connection/rt-detector';
import { vedo } from '@/utils/tunnel/engine';
import { hasTerminalCloseSinceLastOpen } from '@/utils/tunnel/tunnel-op';
import type { DashboardContext } from '../context';
import type { OpenedTunnel } from '../events';
import type { DashboardState } from '../state';
import { endsNoLater } from '../ticket/same-ticket';
import { createRtFetch, mustFetchWait } from './fetch';
import { createGiveUp } from './give-up';
import { createLineNotice, type LineNotice } from './line-notice';
import type { RefusalToasts } from './refusal-toasts';

const NETWORK_KINDS: readonly MemberRtNet[] = ['wifi', 'ethernet', 'cellular', 'none', 'unknown'];

/**
 * Being offline outweighs the type, so `wifi` without a connection gives `none`. A type outside
 * the list gives `other`. `find` is used because it returns the value already typed as a
 * `MemberRtNet`.
 */
function networkKind({ isOnline, networkType }: DashboardState): MemberRtNet {
  if (!isOnline) return 'none';
  return NETWORK_KINDS.find((kind) => kind === networkType) ?? 'other';
}

function logMarker(marker: MemberRtMarker): void {
  const isGrave = marker.stage === 'giveup' || marker.stage === 'stop';
  logApp(isGrave ? 'warn' : 'info', formatMemberRtMarker(marker));
}

/** Brings the engine's lines and denials to the detector while there is a tunnel. */
function listenToEngine({ events }: DashboardContext, detector: MemberRtDetector, notice: LineNotice): Stop {
  // Handler and observer are made once, because unregistering passes the very same functions that
  // were registered. New ones made at each opening could not be matched again.
  const memberRtLineHandler = createMemberRtLineHandler(detector, (line) => vedo().getMemberRtMainPoolLegCount(line));
  const memberCooldownObserver = () => void clearApiRouteForMemberDenied('member_cooldown');

  // Read at the moment of each call, so an API marker carries the network and foreground of that
  // time and not those of the registration.
  function memberRtApiMarkerContext() {
    const { net, fg } = detector.snapshot();
    return { net, fg };
  }

  function registerMemberRtLineHandler(): void {
    vedo().setMemberAuthzDeniedHandler(notice.handleMemberAuthzDenied);
    vedo().setMemberRtLineHandler(memberRtLineHandler, detector.wantsAnyLine);
    setMemberNodeCooldownObserver(memberCooldownObserver);
    setMemberRtApiMarkerContext(memberRtApiMarkerContext);
  }

  function unregisterMemberRtLineHandler(): void {
    vedo().setMemberAuthzDeniedHandler(null);
    vedo().clearMemberRtLineHandler(memberRtLineHandler);
    clearMemberNodeCooldownObserver(memberCooldownObserver);
    clearMemberRtApiMarkerContext(memberRtApiMarkerContext);
  }

  // The last argument is the function itself and not a subscription: work can also be stopped
  // without a `closed` event, and the handlers must not outlive it.
  return stopAll(
    events.on('opened', registerMemberRtLineHandler),
    events.on('adopted', registerMemberRtLineHandler),
    events.on('closed', unregisterMemberRtLineHandler),
    unregisterMemberRtLineHandler,
  );
}

/** Tells the detector all that happens to the tunnel and to the phone. */
function keepInformed({ store, held, events, actions }: DashboardContext, detector: MemberRtDetector): Stop {
  function noteMemberRtRebuilt({ reason, nodeId, ticketExpiresAt }: OpenedTunnel): void {
    // That was its own fetch, whose answer tells it.
    if (reason === 'refresh_entitlement_denied') return;
    // A move from 101 to 102 counts as a new ticket whatever its expiry. On the same node, or when
    // the detector knows none, the ticket must end later than the old one; an unknown expiry
    // counts as not new. The old expiry must still be readable here, which is why the dashboard
    // starts `denial` before `ticket`.
    const { node } = detector.snapshot();
    const isOtherNode = node !== null && node !== nodeId;
    const endsLater = ticketExpiresAt !== null && !endsNoLater(ticketExpiresAt, actions.ticket.memberTicketExpiresAt());
    detector.ticketRenewedElsewhere({ nodeId, newTicket: isOtherNode || endsLater });
  }

  // Only a first connection or the member's own switch is a fresh start for the detector. A switch
  // he did not ask for counts as a rebuild, so it does not by itself wipe what was learnt.
  function noteOpened(tunnel: OpenedTunnel): void {
    const { road, nodeId, isByMember } = tunnel;
    if (road === 'first_connect') detector.onEvent('connected', { nodeId });
    else if (road === 'node_switch' && isByMember) detector.onEvent('node-switch', { nodeId });
    else noteMemberRtRebuilt(tunnel);
  }

  // The present state goes in first, and the subscriptions bring what changes later. `show` sets
  // `appStateNow` before it begins the work, so the value is current here.
  detector.setNet(networkKind(store.get()));
  detector.setForeground(held.appStateNow === 'active');
  // A failed close is passed on as `connected`, since the detector has already heard `user-stop`
  // and would otherwise ignore a tunnel that still stands.
  return stopAll(
    events.on('opened', noteOpened),
    events.on('adopted', ({ nodeId }) => detector.onEvent('connected', { nodeId })),
    events.on('stopRequested', () => detector.onEvent('user-stop')),
    events.on('closeFailed', () => detector.onEvent('connected', { nodeId: store.get().memberConnectedNodeId })),
    events.on('closed', () => detector.onEvent('disconnected')),
    // Not at once: whoever ended the run may still have an answer for the detector.
    events.on('rebuildEnded', () => queueMicrotask(detector.busyChanged)),
    events.on('appState', ({ state }) => detector.setForeground(state === 'active')),
    store.watch(networkKind, detector.setNet),
  );
}

/** The detector reads the engine's log and decides; here its decisions are carried out. */
export function runDetector(context: DashboardContext, toasts: RefusalToasts): Stop {
  const { store, clock } = context;
  // `act` reaches `notice` and the fetch and give-up functions, which are declared further down.
  // The detector must therefore not act while it is being created; events reach it only after all
  // of them exist.
  const detector = createMemberRtDetector({
    platform: 'mobile',
    clock,
    random: Math.random,
    // Asked anew each time, while `rebuildEnded` tells the detector when it is worth asking again.
    isBusy: () => mustFetchWait(context),
    isTeardown: hasTerminalCloseSinceLastOpen,
    onAwaitingChange: (rtAwaiting) => store.set({ rtAwaiting }),
    emit: logMarker,
    act: handleMemberRtAction,
  });
  // The notice reads the remaining grace from the detector when it needs it, so both go by the
  // same grace.
  const notice = createLineNotice(context, () => detector.snapshot().graceLeftMs);
  const { runMemberRtFetch, isAppTooOld } = createRtFetch(context, detector, toasts);
  const { giveUpMemberRt, clearMemberRtStopRetry } = createGiveUp(context);

  // A `clear-red` for a reason other than `auto-release` has no effect here. `isAppTooOld` is
  // asked at the moment of giving up, so it reflects the fetches made until then.
  function handleMemberRtAction(action: MemberRtAction): void {
    if (action.action === 'fetch') void runMemberRtFetch(action);
    else if (action.action === 'giveup') void giveUpMemberRt(action.page, isAppTooOld());
    else if (action.action === 'light-red') notice.lightRed(action.reason);
    else if (action.action === 'clear-red' && action.reason === 'auto-release') notice.clear('rt_auto_release');
  }

  // The first three are called now and hand back their stops; the last two are passed uncalled and
  // run when the work ends, so that neither a pending retry of the disconnect nor the detector's
  // timers remain.
  return stopAll(
    keepInformed(context, detector),
    listenToEngine(context, detector, notice),
    notice.start(),
    clearMemberRtStopRetry,
    detector.dispose,
  );
}
