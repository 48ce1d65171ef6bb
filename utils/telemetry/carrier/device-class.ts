import type { CarrierInfo } from './types';

/** Which maker's mobile services the phone comes with. */
export function deviceClassOf({ manufacturer, brand }: CarrierInfo): 'hms_only' | 'gms_only' {
  return [manufacturer, brand].some((maker) => /huawei|honor/i.test(maker ?? '')) ? 'hms_only' : 'gms_only';
}
