/*
 * Reads from the phone whether quick sign-in is possible and whether it is on, and publishes both
 * to the store, the possibility first.
 */
import { getBiometricEnabledState, isBiometricAvailable } from '@/utils/account/quick-login';
import type { SessionStore } from './session-store';

/** A flag that cannot be read leaves what is shown as it is. */
async function showEnabledState(store: SessionStore): Promise<void> {
  const biometricEnabled = await getBiometricEnabledState();
  if (biometricEnabled !== null) store.change({ biometricEnabled });
}

export async function loadBiometricState(store: SessionStore): Promise<void> {
  // Without a usable lock nothing is published, so the store keeps its values.
  if (!(await isBiometricAvailable())) return;
  store.change({ biometricAvailable: true });
  await showEnabledState(store);
}

export async function syncBiometricEnabledSnapshot(store: SessionStore): Promise<void> {
  // Unlike the load above, this publishes a false too, and reads the flag even then.
  store.change({ biometricAvailable: await isBiometricAvailable() });
  await showEnabledState(store);
}
