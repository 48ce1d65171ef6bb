import { twoDigits } from '@/utils/common/two-digits';
import { testSites } from '@/utils/diagnostics/network-test';
import type { DashboardContext } from '../context';

function hourAndMinute(time: number): string {
  const date = new Date(time);
  return [date.getHours(), date.getMinutes()].map(twoDigits).join(':');
}

/** The results stay for as long as the dashboard does, also while their page is closed. */
export function networkTestActions({ store, clock, inputs, actions }: DashboardContext) {
  /** One run at a time: it goes on while its page is closed. */
  async function runNetworkTest(): Promise<void> {
    if (store.get().networkTesting) return;
    store.set({ networkTesting: true });
    const networkTestItems = await testSites(clock);
    store.set({ networkTestItems, lastCheckedAt: hourAndMinute(clock.now()), networkTesting: false });
  }

  return {
    runNetworkTest,

    /** Tests the network, unless there are results to show. */
    openNetworkTest() {
      actions.view.goHome();
      store.set({ overlay: 'networktest' });
      if (store.get().networkTestItems.length === 0) void runNetworkTest();
    },

    openDiagnostics: () => inputs.get().router.push('/diagnostics'),
  };
}
