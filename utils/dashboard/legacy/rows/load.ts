/*
 * Brings node rows to the screen and to a connect, by two paths with different order. `loadRows`
 * shows kept rows first and replaces them with fresh ones; `loadIpListForConnect` asks the backend
 * first and takes kept rows only when it gets none. Both fix the owner before their first wait and
 * check it again before they touch the store. Both share `show`, which also starts the latency
 * measurement.
 */
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import type { LatencySource } from '@/utils/nodes/latency';
import { pickRegionId, type IpListNode } from '@/utils/nodes/rows';
import type { DashboardContext } from '../../context';
import { readCachedIpList, writeCachedIpList } from './cache';
import { fetchIpListWithSignedDiscoveryFallback } from './fetch';
import { currentOwner, type ListOwner } from './owner';
import { reconcileAfterLoad, reconcileBeforeConnect } from './schema';

type Rows = readonly IpListNode[];

/** The rows of one fetch, or none and why. */
interface Fetched {
  fresh: Rows;
  freshError?: unknown;
}

/**
 * An empty fetch and a failed one are treated alike here. The difference shows only at the end,
 * where a failure passes on its own error.
 */
function resolveConnectIpList({ fresh, freshError }: Fetched, cached: Rows = []): { list: Rows; usedCache: boolean } {
  if (fresh.length > 0) return { list: fresh, usedCache: false };
  if (cached.length > 0) return { list: cached, usedCache: true };
  throw freshError ?? new Error('節點列表為空，無法建立 VPN 連線');
}

/** The backend's rows, on their way to the screen and to a connect. */
export function rowLoads(context: DashboardContext) {
  const { store, inputs, clock } = context;

  // Turns a failure into a value, so that callers can go on to the kept rows instead of catching.
  const fetchRows = (owner: ListOwner): Promise<Fetched> =>
    fetchIpListWithSignedDiscoveryFallback(owner, clock).then(
      (fresh) => ({ fresh }),
      (freshError: unknown) => ({ fresh: [], freshError }),
    );

  function show(ipList: Rows, source: LatencySource, wantedRegion = store.get().selectedRegion): void {
    // Clears `hasError` as well, so a caller that wants the error shown must set it after this
    // call.
    store.set({ ipList, selectedRegion: pickRegionId(ipList, wantedRegion), hasError: false });
    const options = { source, force: source === 'connect-flow' };
    // What cannot be measured is shown without a distance.
    inputs.get().latencies.measureAll(ipList, options).catch(() => undefined);
  }

  async function showCached(owner: ListOwner): Promise<boolean> {
    const cached = await readCachedIpList(owner, clock.now);
    // The user may have changed during the read, and these rows belong to the one before.
    if (!cached || owner.hasLeft()) return false;
    show(cached.data, 'cache');
    // Ends the spinner while the fresh request is still to come.
    store.set({ isLoading: false });
    const facts = { count: cached.data.length, ageHours: cached.ageHours.toFixed(1), publicOnly: true };
    logApp('info', '先使用快取節點列表，背景刷新後台節點', facts);
    return true;
  }

  async function showFresh(owner: ListOwner, usingCache: boolean): Promise<boolean> {
    const { fresh, freshError } = await fetchRows(owner);
    if (owner.hasLeft()) return false;
    if (fresh.length === 0) {
      // Kept rows on the screen spare the user the error. With rows of 20 minutes and no backend,
      // `hasError` stays false and the load answers false.
      store.set({ hasError: !usingCache });
      if (freshError) logApp('error', '獲取 IP 列表失敗', { errorMessage: errorMessage(freshError), usingCache });
      else logApp('warn', 'IP 列表為空或無效');
      return false;
    }
    show(fresh, 'fresh');
    await reconcileAfterLoad();
    await writeCachedIpList(fresh, owner, clock.now());
    logApp('info', 'IP 列表設置成功', { count: fresh.length });
    return true;
  }

  /** One load, kept rows first. Answers whether fresh ones came. */
  async function loadRows(): Promise<boolean> {
    // Taken before any wait, so it names the user for whom this load began.
    const owner = currentOwner(context);
    store.set({ isLoading: true, hasError: false });
    const timestamp = new Date(clock.now()).toISOString();
    logApp('info', '開始獲取 IP 列表', { endpoint: apiRoutes[ROUTE_KEYS.nodeListRoute], timestamp });
    // The inner call finishes first, so kept rows are on the screen before the request starts, and
    // late kept rows cannot overwrite fresh ones.
    const isFresh = await showFresh(owner, await showCached(owner));
    // The next user's own load is under way.
    if (!owner.hasLeft()) store.set({ isLoading: false });
    logApp('info', '獲取 IP 列表流程結束');
    return isFresh;
  }

  /** Rejects when there is no list. Its rows have no address when they are kept ones. */
  async function loadIpListForConnect(wantedRegion: number): Promise<Rows> {
    const owner = currentOwner(context);
    const fetched = await fetchRows(owner);
    // The age limit holds here too: with rows two hours old and no backend, this gives null and
    // the next step throws.
    const cached = fetched.fresh.length === 0 ? await readCachedIpList(owner, clock.now) : null;
    const { list, usedCache } = resolveConnectIpList(fetched, cached?.data);
    // The caller still gets its list, but the next user's screen and cache stay untouched.
    if (owner.hasLeft()) return list;
    show(list, 'connect-flow', wantedRegion);
    if (usedCache) {
      // Comes after `show`, which has just set it to false.
      store.set({ hasError: true });
      const facts = { cachedCount: list.length, freshError: errorMessage(fetched.freshError ?? 'empty') };
      logApp('warn', '連線前 fresh fetch 失敗,改用快取節點續連', facts);
      // Returns before the write below. Storing kept rows again would give them a new time, and an
      // old list could outlive its hour.
      return list;
    }
    await reconcileBeforeConnect();
    await writeCachedIpList(list, owner, clock.now());
    return list;
  }

  return { loadRows, loadIpListForConnect };
}
