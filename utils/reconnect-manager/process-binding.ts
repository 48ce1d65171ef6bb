import { boxModule } from '@/platform/native-modules';
import { asFiniteNumber, asRecord, errorMessage } from '@/utils/common/check';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';

export const BIND_PROCESS_COOLDOWN_MS = 30_000;

const BIND = {
  area: '[Android16-BindProcess]',
  appliedTag: 'android16-bind-process-to-network-applied',
  failedTag: 'android16-bind-process-failed',
  factsOf: ({ sdkInt, allNetworkCount, error }: BindProcessResult) => ({ sdkInt, allNetworkCount, error }),
};

const UNBIND = {
  area: '[Android16-UnbindProcess]',
  appliedTag: 'android16-unbind-process-from-network-applied',
  failedTag: 'android16-unbind-process-from-network-failed',
  factsOf: ({ sdkInt, error }: BindProcessResult) => ({ sdkInt, error }),
};

type Direction = typeof BIND | typeof UNBIND;

interface Occasion {
  trigger?: string;
}

export interface BindProcessResult {
  platform: string;
  applied: boolean;
  queriedAt: number;
  sdkInt?: number | undefined;
  allNetworkCount?: number | undefined;
  error?: string | undefined;
}

const notApplied = (queriedAt: number, error: string): BindProcessResult => ({
  platform: 'android',
  applied: false,
  queriedAt,
  error,
});

function normaliseBindResult(answer: unknown, calledAt: number): BindProcessResult {
  const told = asRecord(answer);
  if (!told) return notApplied(calledAt, 'native_returned_non_object');
  return {
    platform: typeof told.platform === 'string' ? told.platform : 'android',
    applied: told.applied === true,
    queriedAt: asFiniteNumber(told.queriedAt) ?? calledAt,
    sdkInt: asFiniteNumber(told.sdkInt) ?? undefined,
    allNetworkCount: asFiniteNumber(told.allNetworkCount) ?? undefined,
    error: typeof told.error === 'string' ? told.error : undefined,
  };
}

/** Asks the native part, and tells the markers and the log what came of it. */
async function askAndReport(
  { area, appliedTag, failedTag, factsOf }: Direction,
  ask: () => Promise<unknown>,
  trigger: string,
): Promise<BindProcessResult> {
  const calledAt = Date.now();
  try {
    const result = normaliseBindResult(await ask(), calledAt);
    const { applied } = result;
    fireMarker(applied ? appliedTag : failedTag, { trigger, ...factsOf(result) });
    logApp(applied ? 'info' : 'warn', `${area} result`, { trigger, applied, ...factsOf(result) });
    return result;
  } catch (failure) {
    const error = errorMessage(failure);
    fireMarker(failedTag, { trigger, error });
    logApp('warn', `${area} threw`, { trigger, error });
    return notApplied(calledAt, error);
  }
}

function reportUnavailable({ area }: Direction, trigger: string): null {
  logApp('warn', `${area} native_module_unavailable`, { trigger });
  return null;
}

/** 0 when there has been no bind since the start or the last unbind. */
let lastBindAt = 0;
let isBinding = false;
let unbinding: Promise<BindProcessResult> | null = null;
let unbindsAsked = 0;

function shouldBindProcessToVpnNetwork(now: number): boolean {
  return lastBindAt === 0 || now - lastBindAt >= BIND_PROCESS_COOLDOWN_MS;
}

/**
 * Sends the app's own requests through the tunnel. A bind that fails begins the cooldown too.
 * Null when the native part was not asked. Never rejects.
 */
export async function bindProcessToVpnNetwork({ trigger = 'unknown' }: Occasion): Promise<BindProcessResult | null> {
  if (unbinding) {
    const asked = unbindsAsked;
    await unbinding;
    // The tunnel that this bind was meant for has gone meanwhile.
    if (asked !== unbindsAsked) return null;
  }
  const now = Date.now();
  if (isBinding || !shouldBindProcessToVpnNetwork(now)) return null;
  const box = boxModule();
  if (!box?.bindProcessToVpnNetwork) return reportUnavailable(BIND, trigger);
  isBinding = true;
  lastBindAt = now;
  const result = await askAndReport(BIND, box.bindProcessToVpnNetwork.bind(box), trigger);
  isBinding = false;
  return result;
}

/**
 * Lets the app's own requests take whatever network the system prefers again; bound to a
 * tunnel that is gone, they would all fail. Null when the native part was not asked. Never rejects.
 */
export async function unbindProcessFromNetwork({ trigger = 'unknown' }: Occasion): Promise<BindProcessResult | null> {
  unbindsAsked += 1;
  if (unbinding) return null;
  lastBindAt = 0;
  const box = boxModule();
  if (!box?.unbindProcessFromNetwork) return reportUnavailable(UNBIND, trigger);
  unbinding = askAndReport(UNBIND, box.unbindProcessFromNetwork.bind(box), trigger);
  const result = await unbinding;
  unbinding = null;
  return result;
}
