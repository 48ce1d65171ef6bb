import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import { vedo, type EngineStatusEvent } from '@/utils/tunnel/engine';
import type { Flow } from '../context';
import { NO_TRAFFIC } from '../state';

/** Shows the bytes of the running tunnel. The engine now and then says zero in between, which is left out. */
export const trafficFlow: Flow<'attachTrafficListener' | 'detachTrafficListener'> = ({ store, held }) => {
  function startCount(sawNonzero: boolean): void {
    held.trafficZeroFilter = { sawNonzero, suppressedZeroCount: 0 };
  }

  function accept({ downlinkTotal, uplinkTotal }: EngineStatusEvent): void {
    const previous = held.lastTrafficTotals;
    const total = downlinkTotal + uplinkTotal;
    const previousTotal = previous.downlinkTotal + previous.uplinkTotal;
    const { sawNonzero, suppressedZeroCount } = held.trafficZeroFilter;
    const totals = {
      prev_downlink: previous.downlinkTotal,
      prev_uplink: previous.uplinkTotal,
      next_downlink: downlinkTotal,
      next_uplink: uplinkTotal,
    };
    if (held.trafficResetExpected) {
      held.trafficResetExpected = false;
      startCount(total > 0);
    } else if (total > 0 && total < previousTotal) {
      const counts = { prev_total: previousTotal, new_total: total };
      fireMarker('sprint54-traffic-transition', { counter_reset_detected: true, ...counts, ...totals });
      startCount(true);
    } else if (total === 0 && sawNonzero) {
      held.trafficZeroFilter = { sawNonzero, suppressedZeroCount: suppressedZeroCount + 1 };
      return;
    } else {
      if (suppressedZeroCount > 0) {
        const counts = { suppressed_zero_count: suppressedZeroCount };
        fireMarker('sprint54-traffic-transition', { transient_zero_suppressed: true, ...counts, ...totals });
      }
      startCount(sawNonzero || total > 0);
    }
    held.lastTrafficTotals = { downlinkTotal, uplinkTotal };
    store.set({ trafficTotals: held.lastTrafficTotals });
  }

  return {
    async attachTrafficListener() {
      if (!held.isMounted) return;
      vedo().setStatusCallback(accept);
      try {
        await vedo().statusClientConnect();
        logApp('info', '流量統計監聽已啟動');
      } catch (error) {
        logApp('error', '流量統計監聽啟動失敗', error);
      }
    },

    detachTrafficListener() {
      vedo().setStatusCallback(null);
      held.lastTrafficTotals = NO_TRAFFIC;
      held.trafficResetExpected = false;
      startCount(false);
      store.set({ trafficTotals: NO_TRAFFIC });
    },
  };
};
