import { VEdo } from '@/libs/vedo';
import { startSimulatedEngine } from '@/tests/platform/simulated-engine';
import { tokenManager } from '@/utils/credentials/token-manager';
import { createDashboard, dashboardView } from '@/utils/dashboard';
import { provideEngine } from '@/utils/tunnel/engine';

/** Opens the real dashboard inside the app's process. Gives what reads its page and the plan's end. */
export async function openDashboard() {
  startSimulatedEngine();
  provideEngine(new VEdo());
  const { store, inputs, actions, show } = createDashboard();
  inputs.set({ token: await tokenManager.getMemberToken() });
  show();
  return () => ({
    ...dashboardView({ state: store.get(), inputs: inputs.get(), actions }).page.props,
    validUntil: store.get().subscription?.validUntil,
  });
}
