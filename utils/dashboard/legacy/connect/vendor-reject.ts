/*
 * Picks the native refusals that deserve a banner, cuts one down to its device facts and shows it.
 * The same object goes to the store, a marker, the console and the log.
 */
import { devConsole } from '@/platform/console';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';
import type { NativeReason } from '@/utils/tunnel/engine';
import type { DashboardContext } from '../../context';
import type { VendorReject } from '../state';

/** The phone's system has refused to start the tunnel's service, and one of its settings can mend that. */
const BANNER_REASONS = [
  'harmonyos_selfstart_required',
  'xiaomi_selfstart_required',
  'coloros_selfstart_required',
  'funtouchos_selfstart_required',
  'system_always_on_conflict',
  'foreground_restricted',
];

/**
 * The reason must match an entry exactly; a longer or unknown one gets no banner.
 */
export const shouldShowVendorRejectBanner = (errorReason: string): boolean => BANNER_REASONS.includes(errorReason);

export function vendorRejectOf(native: NativeReason): VendorReject {
  // Fields are named one by one, so whatever else the native reason carries stays out of the store
  // and the logs.
  const { errorReason, deviceClass, manufacturer, brand, model, sdkInt, isHarmonyOs, emuiVersion } = native;
  return { errorReason, deviceClass, manufacturer, brand, model, sdkInt, isHarmonyOs, emuiVersion };
}

export function showVendorReject({ store }: DashboardContext, vendorReject: VendorReject): void {
  store.set({ vendorReject });
  fireMarker('sprint27-2.0.31-a3-vendor-reject-shown', vendorReject);
  devConsole.log(`[VendorRejectBanner] ${vendorReject.errorReason} ${vendorReject.deviceClass}`);
  logApp('warn', 'VendorRejectBanner shown', vendorReject);
}
