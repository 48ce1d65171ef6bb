/*
 * Turns a tap on connect into a start, a refusal or a question to the service first.
 * handleKeloConnect reads the gate from the store: an open gate goes straight to the decision, a
 * blocked one may lead through askFirst, which waits for fresh figures and then decides on the
 * state as it stands by then. isAskingTraffic is set for the length of the question and keeps a
 * second tap from asking again. The override lifts a waiting time and then goes through the same
 * gate.
 */
import { asRecord } from '@/utils/common/check';
import { isWithin } from '@/utils/common/clock';
import { within } from '@/utils/common/deadline';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { overrideMemberPendingBackoff } from '@/utils/member-connection/backoff';
import { showToast as showGlobalToast } from '@/utils/notices/toast';
import { fetchUsage, quotaView } from '@/utils/plans/quota';
import type { DashboardContext } from '../context';
import { connectGateOf, currentQuotaView, decisiveFreeTraffic, paidVpnAccess } from '../plan/derived';
import {
  KELO_NODE_LOAD_FAILED_TEXT,
  KELO_QUOTA_EXHAUSTED_TOAST,
  KELO_SUB_EXPIRED_TOAST,
} from '../plan/gate';
import { memberConnectIntent } from '../state';

/** So long a tap waits for the service. */
const ANSWER_WAIT_MS = 5_000;

/** What the member's taps on connect do: the gate may turn him away first. */
export function connectTaps(context: DashboardContext) {
  const { store, held, clock, inputs, actions } = context;
  const tell = (text: string) => inputs.get().showToast(text, 'info');
  const logBlocked = (data: object) => logApp('info', '[CONNECT] kelo.gate.blocked', { ...data });
  const nodesCached = () => ({ nodes_cached: store.get().memberNodes.length });

  /**
   * The member may have got traffic elsewhere, so the service is asked before he is turned away, for some seconds at most.
   * Nothing is decided when nobody waits for it any more: he has signed out, is connected, or the phone has slept.
   */
  async function askFirst(question: Promise<void>, decide: () => void): Promise<void> {
    const askedAt = clock.now();
    // Compared after the wait: another epoch means that the tap has been overtaken, and its
    // decision is dropped.
    const { connectEpoch } = held;
    store.set({ isAskingTraffic: true });
    await within(question, ANSWER_WAIT_MS, undefined, clock).finally(() => store.set({ isAskingTraffic: false }));
    const isAwaited = held.isLive && held.connectEpoch === connectEpoch;
    // Twice the wait leaves room for a late timer: a decision at 5 seconds counts, one after a
    // sleep of a minute is dropped.
    if (isAwaited && isWithin(2 * ANSWER_WAIT_MS, askedAt, clock.now())) decide();
  }

  // An answer that fails or is no record applies nothing, so connectWithQuota then decides on the
  // figures already held.
  async function readQuota(): Promise<void> {
    const epoch = held.connectEpoch;
    const result = await fetchUsage();
    const data = result.ok ? asRecord(result.data) : null;
    const view = data && quotaView(data, store.get().subscription);
    const { exhausted = null, availableBytes = null } = view ?? {};
    logApp('info', '[QUOTA] gate.recheck', { ok: view !== null, exhausted, availableBytes });
    if (data && held.isLive) actions.plan.applyUsage(data, epoch, 'gate_recheck');
  }

  function connectWithQuota(): void {
    const { expired, exhausted } = currentQuotaView(store.get());
    if (expired) return tell(KELO_SUB_EXPIRED_TOAST);
    if (exhausted) {
      // The usage screen would cover the dashboard's own toast at once.
      showGlobalToast(KELO_QUOTA_EXHAUSTED_TOAST, 'info');
      // Not over a page that he has opened meanwhile.
      if (held.isFocused) actions.view.openUsage();
      return;
    }
    // Gets past the guard there, as askFirst has cleared isAskingTraffic before it decides.
    handleKeloConnect();
  }

  /** Without traffic the service may have named no nodes. */
  async function readTraffic(): Promise<void> {
    const nodes = store.get().memberNodes.length === 0 ? actions.nodes.loadNodeList() : null;
    await Promise.all([actions.plan.readAgain(), nodes]);
  }

  function connectOrRefuse(): void {
    const state = store.get();
    const gate = connectGateOf(state);
    // Stands before the gate's answer is used, so without a tunnel even an open gate starts
    // nothing while the nodes are being fetched again.
    if (actions.nodes.isRefetchingCatalogue() && !state.isVpnConnected) {
      logBlocked({ reason: 'nodes_load_failed', refetch_in_flight: true, ...nodesCached() });
      return tell(KELO_NODE_LOAD_FAILED_TEXT);
    }
    if (!gate.blocked) return void actions.connect.handleStart();
    if (gate.reason === 'nodes_load_failed') {
      logBlocked({ reason: gate.reason, refetch: true, ...nodesCached() });
      actions.nodes.vpn609RefetchCatalogueGuarded('connect_button');
    } else {
      const remainingMb = decisiveFreeTraffic(state)?.remainingMb ?? null;
      logBlocked({ reason: gate.reason, paidVpnAccess: paidVpnAccess(state), remainingMb });
    }
    tell(gate.toastText);
  }

  function handleKeloConnect(): void {
    if (store.get().isAskingTraffic) return;
    const { blocked, reason } = connectGateOf(store.get());
    // With no_quota and a recent reading another question is spared. Other blocks, such as
    // nodes_load_failed, are asked about first, and connectOrRefuse reads the gate again
    // afterwards.
    const isSure = !blocked || (reason === 'no_quota' && actions.plan.isReadingRecent());
    if (reason === 'quota_exhausted') void askFirst(readQuota(), connectWithQuota);
    else if (isSure) connectOrRefuse();
    else void askFirst(readTraffic(), connectOrRefuse);
  }

  return {
    handleKeloConnect,

    handleKeloPendingOverride(): void {
      const backoff = store.get().memberPendingUi?.backoff;
      if (!backoff || backoff.nodeId === null) return;
      // Nothing comes back when the waiting time has run out by itself; the marker then says
      // override_expired with 0 ms left, and the connect goes on all the same.
      const prior = overrideMemberPendingBackoff(backoff.nodeId, clock.now());
      fireMarker('vpn336-member-pending-backoff', {
        action: prior ? 'override' : 'override_expired',
        target_node: backoff.nodeId,
        intent: memberConnectIntent(store.get()),
        wait_ms: prior?.waitMs ?? null,
        wait_source: prior?.waitSource ?? null,
        blocked_attempts: prior?.blockedAttempts ?? 0,
        overridden: true,
        remain_ms: prior?.remainMs ?? 0,
      });
      // Taken down here, since the gate may still refuse the tap before any start clears it.
      store.set({ memberPendingUi: null });
      handleKeloConnect();
    },
  };
}
