import { getDeviceBrand } from '@/utils/common/device-brand';

const AGGRESSIVE_BRANDS = ['xiaomi', 'redmi', 'poco', 'oppo', 'realme', 'oneplus', 'honor', 'huawei', 'vivo', 'meizu'];

/** Whether this phone is known to kill apps in the background, and the tunnel with them. */
export function isAggressiveOemBrand(): boolean {
  const brand = getDeviceBrand().toLowerCase();
  return AGGRESSIVE_BRANDS.some((name) => brand.includes(name));
}
