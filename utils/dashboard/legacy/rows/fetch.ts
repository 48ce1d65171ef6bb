/*
 * Gets the node list from the backend and falls back to signed DNS when that call fails. One limit
 * of 75 seconds spans both attempts.
 */
import { resolveSignedTxtBootstrap } from '@/utils/backend/dns-discovery';
import type { Clock } from '@/utils/common/clock';
import { wallTimeout } from '@/utils/common/deadline';
import { fetchLiveIpList, readIpList, type IpListNode } from '@/utils/nodes/rows';
import type { ListOwner } from './owner';

const FETCH_TIMEOUT_MS = 75_000;

async function fetchOrDiscover({ scopeKey, token }: ListOwner): Promise<IpListNode[]> {
  try {
    return readIpList(await fetchLiveIpList());
  } catch (error) {
    // Reached by a failure only: an empty list from the backend is returned as it is. Without
    // scope or token there is no discovery.
    const rows = scopeKey && token ? readIpList(await resolveSignedTxtBootstrap(scopeKey, token)) : [];
    if (rows.length === 0) throw error;
    return rows;
  }
}

/** The backend's rows; when it does not give them, those to which a signed DNS record leads. */
export const fetchIpListWithSignedDiscoveryFallback = (owner: ListOwner, clock: Clock): Promise<IpListNode[]> =>
  wallTimeout(fetchOrDiscover(owner), FETCH_TIMEOUT_MS, 'ip-list-fetch', clock);
