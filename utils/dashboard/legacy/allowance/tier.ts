import { devConsole } from '@/platform/console';
import { backendFetch } from '@/utils/backend/fetch';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { asFiniteNumber, asRecord, asText, type JsonRecord } from '@/utils/common/check';
import { every, stopAll, type Stop } from '@/utils/common/timers';
import { tokenManager } from '@/utils/credentials/token-manager';
import { during } from '@/utils/screen';
import type { DashboardContext } from '../../context';
import { isConnected, whileConnected } from '../../state';
import type { TierInfo } from '../state';

const TIMEOUT_MS = 10_000;
const REFRESH_MS = 60_000;

const readTierInfo = (data: JsonRecord): TierInfo => ({
  tierName: asText(data['tierName']) ?? '',
  downloadLimitMbps: asFiniteNumber(data['downloadLimitMbps']) ?? 0,
  uploadLimitMbps: asFiniteNumber(data['uploadLimitMbps']) ?? 0,
  currentDownloadBps: asFiniteNumber(data['currentDownloadBps']) ?? 0,
  currentUploadBps: asFiniteNumber(data['currentUploadBps']) ?? 0,
  isThrottled: data['isThrottled'] === true,
  throttleReason: asText(data['throttleReason']) ?? '',
});

async function fetchTierInfo(): Promise<TierInfo | null> {
  const token = await tokenManager.getToken();
  if (!token) return null;
  const reply = await backendFetch(apiRoutes[ROUTE_KEYS.tierInfoRoute], {
    method: 'GET',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
    timeoutMs: TIMEOUT_MS,
  });
  if (!reply.ok) {
    devConsole.log('[TierInfo] API returned HTTP', reply.status, '- using default');
    return null;
  }
  const envelope = asRecord(JSON.parse(await reply.text()));
  const data = envelope?.['code'] === 0 ? asRecord(envelope['data']) : null;
  return data && readTierInfo(data);
}

/** Keeps the user's tier up to date. The last one stays when the backend does not tell. */
export function followTier({ store, clock }: DashboardContext): Stop {
  function refresh(): void {
    fetchTierInfo().then(
      (tierInfo) => tierInfo && store.set({ tierInfo }),
      () => devConsole.log('[TierInfo] Fetch failed, using default tier info'),
    );
  }

  refresh();
  return stopAll(
    store.watch(isConnected, refresh),
    during(store, whileConnected, () => every(REFRESH_MS, refresh, clock)),
  );
}
