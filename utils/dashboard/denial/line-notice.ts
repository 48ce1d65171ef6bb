/*
 * Decides when the "line unavailable" notice appears and disappears. The variable shown holds its
 * start and its node, and the store's lineUnavailable flag is changed together with it. Denials
 * from the tunnel enter through handleMemberAuthzDenied, while the detector lights the notice
 * through lightRed. A recovery watch runs as long as the notice is up and can clear it; switches,
 * some newly opened tunnels, node changes and disconnects clear it too, once start has subscribed
 * to them.
 */
import { stopAll, type Stop } from '@/utils/common/timers';
import { fireMarker } from '@/utils/fire-marker';
import {
  createMemberLineRecoveryWatch,
  MEMBER_LINE_SUPPRESSED_MARKER_EVERY_MS,
  type MemberLineRecoveryJudgement,
} from '@/utils/member-connection/line-recovery';
import { vedo, type MemberAuthzDeniedEvent } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../context';
import type { OpenedTunnel } from '../events';
import { isTunnelInFlux } from '../rebuild/busy';
import { isSwitch, type RoadName } from '../rebuild/roads';
import { isConnected } from '../state';

/**
 * A road that is missing here leaves the notice alone when its tunnel opens. Switches need no
 * entry, since rebuildBegan has already cleared the notice for them.
 */
const CLEARED_BY: Partial<Record<RoadName, string>> = {
  ticket_refresh: 'ticket_refreshed',
  net_reconnect: 'reconnected',
  self_heal: 'reconnected',
};

const mark = (action: string, facts: object) => fireMarker('vpn575-member-line-unavailable', { action, ...facts });

/**
 * Only sends a marker; the notice stays up. One tag or none in the main pool gives 'single_leg',
 * two or more give 'no_evidence'.
 */
function noteNoEvidence({ quietMs }: MemberLineRecoveryJudgement): void {
  const tags = vedo().getMainPoolUrltestTagCount();
  const pool = { main_pool_tags: tags, pool_size: vedo().getUrltestPoolSize() };
  mark('recovery_blocked', { reason: tags <= 1 ? 'single_leg' : 'no_evidence', ...pool, quiet_ms: quietMs });
}

/** The notice that the connected node turns the member away: when it shows, and when it goes. */
export function createLineNotice(context: DashboardContext, graceLeftMs: () => number) {
  const { store, clock, events } = context;
  let shown: { at: number; nodeId: number | null } | null = null;
  let urltestDeniedSuppression = { lastAt: 0, pending: 0 };
  let lastGraceSkippedMarkerAt = 0;

  const isMarkerDue = (lastAt: number) => clock.now() - lastAt >= MEMBER_LINE_SUPPRESSED_MARKER_EVERY_MS;

  // Null is ruled out explicitly, because a null node would otherwise equal a null
  // memberConnectedNodeId and pass as settled.
  function isSettledOn(nodeId: number | null): boolean {
    const { isVpnConnected, memberConnectedNodeId } = store.get();
    return isVpnConnected && !isTunnelInFlux(context) && nodeId !== null && nodeId === memberConnectedNodeId;
  }

  const memberLineRecoveryWatch = createMemberLineRecoveryWatch({
    clock,
    lastUsableEvidenceAtMs: () => vedo().getLastMainPoolAvailableAtMs(),
    // Recovery may clear the notice only while the tunnel is steady on the node for which it was
    // shown.
    canClear: () => shown !== null && isSettledOn(shown.nodeId),
    onRecovered: (judgement) => clearMemberLineUnavailable('recovered', judgement),
    onQuietWithoutEvidence: noteNoEvidence,
  });

  function show(source: string, deniedLines: number): void {
    shown = { at: clock.now(), nodeId: store.get().memberConnectedNodeId };
    store.set({ lineUnavailable: true });
    mark('shown', { winner_node: shown.nodeId ?? 0, denied_lines: deniedLines, source });
    memberLineRecoveryWatch.start(shown.at);
  }

  // May be called when nothing is shown: the watch is cancelled, and neither marker nor store
  // write follows. Without a judgement from the watch the quiet and gap figures are sent as -1.
  function clearMemberLineUnavailable(reason: string, judgement?: MemberLineRecoveryJudgement): void {
    memberLineRecoveryWatch.cancel();
    if (!shown) return;
    // Sent before shown is reset, since the duration needs its start: shown at 1,000 and cleared
    // at 61,000 gives shown_ms 60,000.
    mark('cleared', {
      clear_reason: reason,
      shown_ms: Math.max(0, clock.now() - shown.at),
      quiet_ms: judgement?.quietMs ?? -1,
      evidence_gap_ms: judgement?.evidenceGapMs ?? -1,
      evidence_tag: judgement ? vedo().getLastMainPoolAvailableTag() : '',
    });
    shown = null;
    store.set({ lineUnavailable: false });
  }

  /** A leg that fails its test says little while others carry the member's traffic. */
  function suppress({ nodeId, deniedLines, source }: MemberAuthzDeniedEvent): void {
    // Counted before the marker is judged due, so that the current event is included: two events
    // held back and a third that is due give suppressed_lines 3.
    urltestDeniedSuppression.pending += 1;
    if (!isMarkerDue(urltestDeniedSuppression.lastAt)) return;
    const counts = { denied_lines: deniedLines, suppressed_lines: urltestDeniedSuppression.pending };
    mark('suppressed', { source, node_id: nodeId, ...counts, line_shown: shown !== null });
    urltestDeniedSuppression = { lastAt: clock.now(), pending: 0 };
  }

  /** A young ticket may not have reached its node yet. */
  function isInGrace(nodeId: number): boolean {
    const leftMs = graceLeftMs();
    // Only the marker is limited in rate; the answer depends on leftMs alone.
    if (leftMs > 0 && isMarkerDue(lastGraceSkippedMarkerAt)) {
      lastGraceSkippedMarkerAt = clock.now();
      mark('grace_skipped', { node_id: nodeId, grace_left_ms: leftMs });
    }
    return leftMs > 0;
  }

  function handleMemberAuthzDenied(event: MemberAuthzDeniedEvent): void {
    const { kind, source, nodeId, deniedLines } = event;
    // Announced ahead of the filters below, so listeners also hear of events that never touch the
    // notice.
    events.announce('denied');
    if (source === 'urltest') {
      if (kind === 'denied') suppress(event);
      return;
    }
    // Once the notice is up, an event that is not from 'urltest' goes to the recovery watch,
    // whatever its kind or node.
    if (shown) return memberLineRecoveryWatch.noteDenied();
    // isInGrace stands last because it may send a marker, which is meant only for a denial that
    // would otherwise show the notice.
    if (kind === 'denied' && isSettledOn(nodeId) && !isInGrace(nodeId)) show(source, deniedLines);
  }

  // Skips the tests for a settled tunnel and for grace, since its callers do not start from a
  // single denial; deniedLines is therefore 0.
  function showOnce(source: string): void {
    if (!shown && store.get().isVpnConnected) show(source, 0);
  }

  function clearForNewTunnel({ road }: OpenedTunnel): void {
    const reason = CLEARED_BY[road];
    if (reason) clearMemberLineUnavailable(reason);
  }

  // The watch's cancel is handed over with the subscriptions, so stopping the notice ends the
  // recovery watch as well.
  function start(): Stop {
    const clear = clearMemberLineUnavailable;
    return stopAll(
      events.on('rebuildBegan', ({ road }) => isSwitch(road) && clear('switch_started')),
      events.on('opened', clearForNewTunnel),
      events.on('ticketMissing', () => showOnce('ticket_missing')),
      events.on('stopRequested', () => clear('disconnected')),
      store.watch(isConnected, (isUp) => isUp || clear('disconnected')),
      store.watch(
        ({ memberConnectedNodeId }) => memberConnectedNodeId,
        (nodeId) => clear(nodeId === null ? 'disconnected' : 'node_changed'),
      ),
      memberLineRecoveryWatch.cancel,
    );
  }

  return {
    handleMemberAuthzDenied,
    /** The detector has found that new tickets do not help. */
    lightRed: (reason: string) => showOnce(`rt_${reason}`),
    clear: clearMemberLineUnavailable,
    start,
  };
}

export type LineNotice = ReturnType<typeof createLineNotice>;
