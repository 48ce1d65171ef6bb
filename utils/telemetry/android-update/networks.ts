/*
 * Asks the native part how the phone's networks stand and turns whatever comes back into one
 * record. `askNativePart` makes an object with `error` out of a missing module or a failed call,
 * and `normaliseAnomaly` then checks field by field, so success and failure share one path. Four
 * fields get defaults; the others stay undefined when the answer lacks them or gives the wrong
 * type. `describeNetworks` flattens the record for log lines.
 */
import { boxModule } from '@/platform/native-modules';
import { asFiniteNumber, asRecord, errorMessage, optionalBoolean, optionalText } from '@/utils/common/check';

/** How the phone's networks stand. What the native part does not tell is undefined, which is not false. */
export interface Android16NetworkAnomaly {
  platform: string;
  queriedAt: number;
  /** 0 when unknown. */
  sdkInt: number;
  /** The native part's own verdict that traffic may be leaving beside the tunnel. */
  possibleLeak: boolean;
  manufacturer?: string | undefined;
  brand?: string | undefined;
  model?: string | undefined;
  versionName?: string | undefined;
  versionCode?: number | undefined;
  allNetworkCount?: number | undefined;
  networksHaveVpn?: boolean | undefined;
  networksHaveNonVpn?: boolean | undefined;
  networksHaveLoopback?: boolean | undefined;
  activeNetworkPresent?: boolean | undefined;
  activeNetworkHasVpn?: boolean | undefined;
  error?: string | undefined;
}

/**
 * Turns the checker's null into undefined, the record's mark for what was not told.
 */
const count = (value: unknown) => asFiniteNumber(value) ?? undefined;

function normaliseAnomaly(answer: unknown, askedAt: number): Android16NetworkAnomaly {
  // An answer such as 'ok' becomes a record with only an error, so `sdkInt` falls to 0 and
  // `possibleLeak` to false.
  const told = asRecord(answer) ?? { error: 'native_returned_non_object' };
  return {
    platform: optionalText(told.platform) ?? 'android',
    queriedAt: count(told.queriedAt) ?? askedAt,
    sdkInt: count(told.sdkInt) ?? 0,
    possibleLeak: told.possibleLeak === true,
    manufacturer: optionalText(told.manufacturer),
    brand: optionalText(told.brand),
    model: optionalText(told.model),
    versionName: optionalText(told.versionName),
    versionCode: count(told.versionCode),
    allNetworkCount: count(told.allNetworkCount),
    networksHaveVpn: optionalBoolean(told.networksHaveVpn),
    networksHaveNonVpn: optionalBoolean(told.networksHaveNonVpn),
    networksHaveLoopback: optionalBoolean(told.networksHaveLoopback),
    activeNetworkPresent: optionalBoolean(told.activeNetworkPresent),
    activeNetworkHasVpn: optionalBoolean(told.activeNetworkHasVpn),
    error: optionalText(told.error),
  };
}

async function askNativePart(): Promise<unknown> {
  const box = boxModule();
  if (!box?.detectAndroid16NetworkAnomaly) return { error: 'native_module_unavailable' };
  try {
    // The await must stay inside the try: a bare return would let a rejection pass by the catch.
    return await box.detectAndroid16NetworkAnomaly();
  } catch (error) {
    return { error: errorMessage(error) };
  }
}

/** Never rejects: `error` tells what kept the native part from answering. */
export async function detectAndroid16NetworkAnomaly(): Promise<Android16NetworkAnomaly> {
  // Taken before the call, so that a slow answer does not shift the fallback time.
  const askedAt = Date.now();
  return normaliseAnomaly(await askNativePart(), askedAt);
}

/** What every warning about the networks tells. */
export function describeNetworks(networks: Android16NetworkAnomaly) {
  // Here unknown and no look alike: undefined turns into false, 0 or an empty text.
  return {
    sdkInt: networks.sdkInt,
    allNetworkCount: networks.allNetworkCount ?? 0,
    networksHaveVpn: networks.networksHaveVpn === true,
    networksHaveNonVpn: networks.networksHaveNonVpn === true,
    activeNetworkHasVpn: networks.activeNetworkHasVpn === true,
    brand: networks.brand ?? '',
    model: networks.model ?? '',
  };
}
