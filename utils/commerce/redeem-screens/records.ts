import { createSingleFlight } from '@/utils/common/single-flight';
import type { Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { fetchRedeemRecords, type RedeemRecordsResult } from '@/utils/plans/redeem';
import { createStore, type ScreenFlow, type ScreenGround } from '@/utils/screen';

export interface RedeemRecordsState {
  /** None while the first load or a retry runs. */
  result: RedeemRecordsResult | null;
  /** Every row is judged by this time, so that none changes under the member's eyes. */
  openedAt: number;
}

interface RedeemRecordsFlow extends ScreenFlow<RedeemRecordsState> {
  focus(): Stop;
  retry(): void;
  openInput(): void;
}

/** Nothing here outlives the screen but a request, whose answer ends in a store that nobody reads any more. */
const nothingToStop: Stop = () => {};

export function createRedeemRecordsFlow({ clock, router }: ScreenGround): RedeemRecordsFlow {
  const store = createStore<RedeemRecordsState>({ result: null, openedAt: clock.now() });
  const runner = createSingleFlight({}, clock);

  function load(source: 'focus' | 'retry'): void {
    const { outcome } = runner.run('', async () => store.set({ result: await fetchRedeemRecords() }));
    logApp('info', '[VPN592] redeem_records.fetch', { outcome: outcome === 'fetch' ? 'start' : outcome, source });
  }

  return {
    store,
    start: () => nothingToStop,

    focus() {
      load('focus');
      return nothingToStop;
    },

    retry() {
      store.set({ result: null });
      load('retry');
    },

    openInput: () => router.replace('/(app)/redeem-input'),
  };
}
