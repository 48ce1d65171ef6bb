/*
 * Runs protocol tests one at a time and keeps their progress in a store, from which the card is
 * drawn. A tap enters through `test`, which asks first if a connection would be cut, and then
 * `run` writes each phase and the result under the protocol's own key. `resolveAvailability` fills
 * `available` independently of any run. Taps and the reconnect offer are judged by the host last
 * given to `follow`, so each change of the page's state has to be passed on there.
 */
import { showAlert } from '@/platform/alert';
import { errorMessage } from '@/utils/common/check';
import type { Stop } from '@/utils/common/timers';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { runIsolatedDiagnosticTest, type IsolatedTestPhase } from '@/utils/diagnostics/isolated-test';
import { createStore } from '@/utils/screen';
import type { DiagnosticProtocolId } from '@/utils/tunnel/engine';
import { resolveAvailableProtocols } from './availability';
import { isTesting, nextSubject, type ProtocolRun, type ProtocolTestHost, type ProtocolTestState } from './state';

/**
 * A dismissed alert gives null, which is marked as cancelled; only the explicit confirmation lets
 * the test go on.
 */
async function askToInterrupt(nodeId: number): Promise<boolean> {
  const mark = (action: string) => fireMarker('vpn575-diagnostic-confirm', { action, node_id: nodeId });
  mark('shown');
  const answer = await showAlert('测试会中断当前连接，是否继续？', '', [
    { key: 'cancelled', label: '取消', style: 'cancel' },
    { key: 'confirmed', label: '确定' },
  ]);
  mark(answer ?? 'cancelled');
  return answer === 'confirmed';
}

/** Lets the member test the protocols of one node, one at a time, and offers back the connection that this costs. */
export function createProtocolTest(firstHost: ProtocolTestHost) {
  const store = createStore<ProtocolTestState>({ runs: {}, available: null, offersReconnect: false });
  let host = firstHost;
  let isAsking = false;
  // Whether the break has been seen while no test was running. Each interrupting test starts it
  // afresh.
  let wasSeenDown = false;

  /** Only a connection that comes after a break ends the offer: the one before it may still be shown. */
  function reviewOffer(): void {
    if (!store.get().offersReconnect || isTesting(store.get())) return;
    if (!host.isVpnConnected) wasSeenDown = true;
    else if (wasSeenDown) store.set({ offersReconnect: false });
  }

  async function run(protocol: DiagnosticProtocolId, interrupts: boolean): Promise<void> {
    // Checked again because the node or the runs may have changed while the question was open.
    const subject = nextSubject(store.get(), host);
    if (!subject) return;
    const show = (now: ProtocolRun) => store.set({ runs: { ...store.get().runs, [protocol]: now } });
    const onProgress = (phase: IsolatedTestPhase) => show({ status: 'running', phase });
    // Stored before the first await, so a further tap already finds a running test and is turned
    // away.
    onProgress('building');
    if (interrupts) {
      wasSeenDown = false;
      store.set({ offersReconnect: true });
    }
    const result = await runIsolatedDiagnosticTest({ ...subject, protocol, onProgress });
    show({ status: result.ok ? 'success' : 'fail', result });
    // `follow` changes nothing about the offer during a run, so a host that went down meanwhile is
    // noted here. Otherwise the next connection would not end the offer.
    reviewOffer();
  }

  return {
    store,

    follow(newest: ProtocolTestHost): void {
      host = newest;
      reviewOffer();
    },

    /** Finds out what the node offers. Once it is stopped, what it found or still finds counts no more. */
    resolveAvailability({ nodeId, buildBaseConfig }: Pick<ProtocolTestHost, 'nodeId' | 'buildBaseConfig'>): Stop {
      let isWanted = true;
      buildBaseConfig?.()
        .then((base) => {
          // An answer for a node that has been left must not overwrite what the next one offers.
          if (!isWanted) return;
          const { protocols, shape } = resolveAvailableProtocols(base);
          store.set({ available: protocols });
          fireMarker('sprint32-isolated-availability-resolved', {
            node_id: nodeId,
            payload_shape: shape,
            resolved_count: protocols?.length ?? -1,
            resolved_set: protocols?.join(',') ?? 'null',
            platform: 'app',
          });
        })
        // Every protocol stays testable, and a test then tells the member what is wrong.
        .catch((error: unknown) => {
          logApp('warn', '[IsolatedTest] availability unresolved', { nodeId, detail: errorMessage(error) });
        });
      return () => {
        isWanted = false;
        // Null makes every protocol testable again until another answer arrives.
        store.set({ available: null });
      };
    },

    async test(protocol: DiagnosticProtocolId): Promise<void> {
      const subject = nextSubject(store.get(), host);
      if (!subject || isAsking) return;
      if (!host.isVpnConnected) return run(protocol, false);

      // No run is stored yet while the alert is open, so this flag alone holds back a second
      // question.
      isAsking = true;
      const isConfirmed = await askToInterrupt(subject.nodeId);
      isAsking = false;
      if (isConfirmed) await run(protocol, true);
    },

    reconnect(): void {
      if (!store.get().offersReconnect) return;
      store.set({ offersReconnect: false });
      fireMarker('vpn575-diagnostic-reconnect-tap', { node_id: host.nodeId });
      host.onReconnect?.();
    },
  };
}
