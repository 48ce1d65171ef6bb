import { appInfo } from '@/platform/app-info';

/** As the phone spells it; empty when it names neither a brand nor a maker. */
export function getDeviceBrand(): string {
  return appInfo.deviceBrand() ?? appInfo.deviceManufacturer() ?? '';
}
