import { DEFAULT_CN_ANYCAST_BLOCKLIST } from '@/settings/engine';
import { textOrEmpty } from '@/utils/common/check';
import { getLastCarrierSnapshot } from '@/utils/telemetry/carrier';

export const MAINLAND_CARRIERS = ['cn-mobile', 'cn-unicom', 'cn-telecom'];

/** Whether the carrier resets connections to the anycast ranges of a CDN. */
export const isCnAnycastBlockedCarrier = (slug: unknown): boolean => MAINLAND_CARRIERS.includes(textOrEmpty(slug));

/** Ranges to keep away from on a mainland network, or on one that may be one. */
export function compactF1Config() {
  const info = getLastCarrierSnapshot()?.info;
  if (!info) return undefined;
  const slug = textOrEmpty(info.carrierSlug);
  const simState = textOrEmpty(info.simState);
  const countryIso = textOrEmpty(info.networkCountryIso);
  const isMainland = isCnAnycastBlockedCarrier(slug) || (simState === 'absent' && countryIso === 'cn');
  return isMainland ? { slug, cidrs: [...DEFAULT_CN_ANYCAST_BLOCKLIST], simState, countryIso } : undefined;
}
