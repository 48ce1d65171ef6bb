/*
 * Reads the mobile network through the native module, keeps the last reading and words it for log
 * lines. `getCarrierInfo` answers from `last` while that is fresh; otherwise it asks, normalises
 * and replaces it. `runCarrierInfoProbeAndLog` goes through the same cache, so its line may tell a
 * reading that is almost five seconds old.
 */
import { devConsole } from '@/platform/console';
import { boxModule } from '@/platform/native-modules';
import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { toCarrierInfo } from './normalize';
import type { CarrierInfo, CarrierSnapshot } from './types';

const CACHE_MS = 5_000;

let last: CarrierSnapshot | null = null;

/** Reads the device's mobile network, at most every five seconds. Never rejects. */
export async function getCarrierInfo(): Promise<CarrierInfo> {
  // Taken before the await, so that the reading's age includes the time the call took.
  const at = Date.now();
  if (last && at - last.at < CACHE_MS) return last.info;
  const box = boxModule();
  // Not stored in `last`, so the next call looks for the module again.
  if (!box?.getCarrierInfo) return { platform: 'android', queriedAt: at, error: 'native_module_unavailable' };
  let info: CarrierInfo;
  try {
    info = toCarrierInfo(await box.getCarrierInfo(), at);
  } catch (error) {
    info = { platform: 'android', queriedAt: at, error: errorMessage(error) };
  }
  // Failures are kept as well, so after a refusal the native part is left alone until the five
  // seconds are over.
  last = { info, at };
  return info;
}

export function getLastCarrierSnapshot(): CarrierSnapshot | null {
  return last;
}

/** The operator and the SIM, as log lines tell them. */
export function describeCarrier(info: CarrierInfo) {
  // The first SIM fills in where the device's own text is missing or empty, hence `||`: with
  // `networkOperator` '' and an entry of '46000', `mccMnc` is '46000'.
  const first = info.carriers?.[0];
  return {
    carrierSlug: info.carrierSlug || first?.carrierSlug || '',
    operatorName: info.networkOperatorName || first?.carrierName || '',
    mccMnc: info.networkOperator || first?.mccMnc || '',
    networkCountryIso: info.networkCountryIso ?? '',
    simCountryIso: info.simCountryIso ?? '',
    phoneType: info.phoneType ?? '',
    simState: info.simState ?? '',
    dataNetworkType: info.dataNetworkType ?? '',
    deprecated: info.deprecated === true,
  };
}

/** Reads the mobile network and leaves one line about it in the app log. */
export async function runCarrierInfoProbeAndLog({ trigger }: { trigger: string }): Promise<CarrierInfo | null> {
  try {
    const info = await getCarrierInfo();
    logApp('info', '[CarrierInfo] probed', {
      trigger,
      platform: info.platform,
      ...describeCarrier(info),
      carrierCount: info.carrierCount ?? info.carriers?.length ?? 0,
      error: info.error ?? null,
      brand: info.brand ?? '',
      model: info.model ?? '',
    });
    return info;
  } catch (error) {
    devConsole.warn('[CarrierInfo] probe failed:', error);
    return null;
  }
}
