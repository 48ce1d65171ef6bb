/*
 * Keeps the latest byte totals of the running tunnel. Status events of the engine pass through
 * accept, which sorts each reading into an expected new count, a counter that fell, a zero to
 * leave out, or plain progress, and stores the totals in all cases but the zero. Attaching hooks
 * accept into the engine and lends the sum to the connection manager; detaching undoes both and
 * forgets the count.
 */
import { stopAll, type Stop } from '@/utils/common/timers';
import { connectionManager } from '@/utils/connection-manager';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { vedo, type EngineStatusEvent } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../context';
import { NO_TRAFFIC } from '../state';

/** Counts the bytes of the running tunnel. The engine now and then says zero in between, which is left out. */
export function createTraffic({ held, events }: DashboardContext) {
  let trafficZeroFilter = { sawNonzero: false, suppressedZeroCount: 0 };
  /** The next reading begins a new count. */
  let trafficResetExpected = false;
  let totals = NO_TRAFFIC;

  function startCount(sawNonzero: boolean): void {
    trafficZeroFilter = { sawNonzero, suppressedZeroCount: 0 };
  }

  function accept({ downlinkTotal, uplinkTotal }: EngineStatusEvent): void {
    const previous = totals;
    const total = downlinkTotal + uplinkTotal;
    const previousTotal = previous.downlinkTotal + previous.uplinkTotal;
    const { sawNonzero, suppressedZeroCount } = trafficZeroFilter;
    const facts = {
      prev_downlink: previous.downlinkTotal,
      prev_uplink: previous.uplinkTotal,
      next_downlink: downlinkTotal,
      next_uplink: uplinkTotal,
    };
    // Tested before the comparison below, so that a small first reading after a reopen counts as
    // the new start and is not marked as a counter reset.
    if (trafficResetExpected) {
      trafficResetExpected = false;
      startCount(total > 0);
    } else if (total > 0 && total < previousTotal) {
      const counts = { prev_total: previousTotal, new_total: total };
      fireMarker('sprint54-traffic-transition', { counter_reset_detected: true, ...counts, ...facts });
      startCount(true);
    } else if (total === 0 && sawNonzero) {
      // With 5,000 bytes stored, a reading of 0 stops here and the 5,000 stay. A following 5,200
      // is accepted and reports one suppressed zero.
      trafficZeroFilter = { sawNonzero, suppressedZeroCount: suppressedZeroCount + 1 };
      return;
    } else {
      if (suppressedZeroCount > 0) {
        const counts = { suppressed_zero_count: suppressedZeroCount };
        fireMarker('sprint54-traffic-transition', { transient_zero_suppressed: true, ...counts, ...facts });
      }
      startCount(sawNonzero || total > 0);
    }
    totals = { downlinkTotal, uplinkTotal };
  }

  /** The tunnel is reopened under the listener, and counts from zero again. */
  const expectTrafficReset = (): void => void (trafficResetExpected = true);

  function getTrafficBytes(): number {
    // Until the first reading of a reopened tunnel, the totals still hold the bytes of the one
    // before.
    return trafficResetExpected ? 0 : totals.downlinkTotal + totals.uplinkTotal;
  }

  /** With `isNewTunnel` the next reading begins a new count. */
  async function attachTrafficListener({ isNewTunnel = false } = {}): Promise<void> {
    if (!held.isLive) return;
    // A reset that is already expected survives an attach without `isNewTunnel`, such as one made
    // by a sync.
    trafficResetExpected ||= isNewTunnel;
    vedo().setStatusCallback(accept);
    connectionManager.getTrafficBytes = getTrafficBytes;
    try {
      await vedo().statusClientConnect();
      logApp('info', '流量統計監聽已啟動');
    } catch (error) {
      logApp('error', '流量統計監聽啟動失敗', error);
    }
  }

  function detachTrafficListener(): void {
    vedo().setStatusCallback(null);
    connectionManager.getTrafficBytes = null;
    trafficResetExpected = false;
    startCount(false);
    totals = NO_TRAFFIC;
  }

  return {
    // A function, because each accepted reading replaces the totals object; a plain property would
    // stay at the first one.
    totals: () => totals,
    attachTrafficListener,
    detachTrafficListener,
    expectTrafficReset,
    start: (): Stop =>
      stopAll(
        events.on('opened', ({ road }) => {
          // After a first connect the listener has to be attached, while a self-heal keeps the one
          // it has and only needs the new count.
          if (road === 'first_connect') void attachTrafficListener({ isNewTunnel: true });
          if (road === 'self_heal') expectTrafficReset();
        }),
        events.on('closed', detachTrafficListener),
      ),
  };
}

export type Traffic = ReturnType<typeof createTraffic>;
