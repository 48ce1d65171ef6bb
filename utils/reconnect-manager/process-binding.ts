import { boxModule } from '@/platform/native-modules';
import { asFiniteNumber, asRecord, errorMessage } from '@/utils/common/check';
import { fireMarker } from '@/utils/fire-marker';
import { logApp } from '@/utils/logger';

const AREA = '[Android16-UnbindProcess]';
const APPLIED_TAG = 'android16-unbind-process-from-network-applied';
const FAILED_TAG = 'android16-unbind-process-from-network-failed';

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

let isUnbinding = false;

/**
 * Lets the app's own requests take whatever network the system prefers again; bound to a
 * tunnel that is gone, they would all fail. Null when the native part was not asked. Never rejects.
 */
export async function unbindProcessFromNetwork({ trigger }: { trigger: string }): Promise<BindProcessResult | null> {
  if (isUnbinding) return null;
  const box = boxModule();
  if (!box?.unbindProcessFromNetwork) {
    logApp('warn', `${AREA} native_module_unavailable`, { trigger });
    return null;
  }
  isUnbinding = true;
  const calledAt = Date.now();
  try {
    const result = normaliseBindResult(await box.unbindProcessFromNetwork(), calledAt);
    const { applied, sdkInt, error } = result;
    fireMarker(applied ? APPLIED_TAG : FAILED_TAG, { trigger, sdkInt, error });
    logApp(applied ? 'info' : 'warn', `${AREA} result`, { trigger, applied, sdkInt, error });
    return result;
  } catch (failure) {
    const error = errorMessage(failure);
    fireMarker(FAILED_TAG, { trigger, error });
    logApp('warn', `${AREA} threw`, { trigger, error });
    return notApplied(calledAt, error);
  } finally {
    isUnbinding = false;
  }
}
