/*
 * Watches the store and the inputs and reacts to four changes: the list, the permissions, the
 * treated node and the network. The first three end in notes or markers, the last in a new
 * measurement.
 */
import { stopAll, type Stop } from '@/utils/common/timers';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { cnTreatmentBanner, markedNodes, noteHiddenVlessRows, rowOf } from '@/utils/nodes/rows';
import type { DashboardContext } from '../../context';
import { shownRows } from './shown';

/** What follows from the rows: notes for the support, and new distances once the network is back. */
export function followRows(context: DashboardContext): Stop {
  const { store, inputs } = context;
  const noteHidden = () => noteHiddenVlessRows(store.get().ipList, inputs.get().permissions);

  function treatedNodeId(): number | null {
    // An id rather than the row, so a reload with new objects for the same node leaves the watched
    // value equal.
    const row = rowOf(markedNodes(shownRows(context), store.get()).connectedNode);
    return row && cnTreatmentBanner(row) ? row.id : null;
  }

  function noteTreatment(nodeId: number | null): void {
    if (nodeId !== null) fireMarker('treatCn-applied-ui-banner', { source: 'dashboard', nodeId });
  }

  function measureAgain(isOnline: boolean): void {
    const { ipList, isVpnConnected, isInitialSyncing } = store.get();
    // The watcher also speaks when the network goes, and then there is nothing to measure.
    if (!isOnline || ipList.length === 0) return;
    logApp('info', '[NodeLatency] 網路恢復,重新測量節點延遲', { count: ipList.length });
    // Forced while no tunnel is up or the first sync still runs; on a settled connection the
    // measurement is left unforced.
    const options = { force: !isVpnConnected || isInitialSyncing, source: 'recovered' } as const;
    // What cannot be measured keeps its old distance.
    inputs.get().latencies.measureAll(ipList, options).catch(() => undefined);
  }

  return stopAll(
    store.watch(({ ipList }) => ipList, noteHidden),
    inputs.watch(({ permissions }) => permissions, noteHidden),
    store.watch(treatedNodeId, noteTreatment),
    store.watch(({ isOnline }) => isOnline, measureAgain),
  );
}
