import { appInfo } from '@/platform/app-info';
import { keyValue } from '@/platform/key-value';
import { getDeviceBrand } from '@/utils/common/device-brand';
import { logApp } from '@/utils/logger';
import { isAggressiveOemBrand } from './brands';

/** Holds the time of the last showing. While it is there, the guide does not open by itself. */
export const ALWAYS_ON_VPN_GUIDE_SHOWN_KEY = '@tavmo:always-on-vpn-guide-shown';

export function noteGuideShown(): void {
  // A lost note only means that the guide is offered once more.
  keyValue.set(ALWAYS_ON_VPN_GUIDE_SHOWN_KEY, String(Date.now())).catch(() => undefined);
  logApp('info', 'always-on-vpn-guide: shown', {
    brand: getDeviceBrand(),
    isAggressive: isAggressiveOemBrand(),
    platform: appInfo.platform,
  });
}
