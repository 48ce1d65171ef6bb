/*
 * Reads the phone's brand, model and Android release and sorts the phone into a maker's family by
 * name, or into 'unknown' when no pattern matches.
 */
import { appInfo } from '@/platform/app-info';
import { getDeviceBrand } from '@/utils/common/device-brand';

/** The first that matches wins. */
const FAMILIES = [
  ['xiaomi-miui', /xiaomi|redmi|poco|miui|hyperos/i],
  ['honor-magicos', /honor/i],
  ['huawei-emui', /huawei/i],
  ['samsung-oneui', /samsung|sm-/i],
  ['oneplus-oxygen', /oneplus/i],
  ['oppo-coloros', /oppo|realme/i],
  ['vivo-funtouch', /vivo/i],
  ['meizu-flyme', /meizu/i],
] as const;

function classifyOemFamily(text: string) {
  return FAMILIES.find(([, names]) => names.test(text))?.[0] ?? 'unknown';
}

/** What the phone does not tell is empty. */
export function describePhone() {
  // The model decides the family only when the brand is empty: no brand and a model 'SM-1' give
  // 'samsung-oneui'.
  const brand = getDeviceBrand();
  const model = appInfo.deviceModel() ?? '';
  return { oem: classifyOemFamily(brand || model), brand, model, androidRelease: appInfo.osVersion() ?? '' };
}

export type Phone = ReturnType<typeof describePhone>;
