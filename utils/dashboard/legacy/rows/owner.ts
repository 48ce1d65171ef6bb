import type { Stop } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { migrateLegacyNodeCache } from '@/utils/nodes/list-keys';
import { buildNodeCacheScopeKey, resolveNodeCacheUserId } from '@/utils/nodes/rows';
import type { DashboardContext } from '../../context';

const ref = 'sprint26-node-cache-partition-by-userid';

/** The user for whom a list is loaded. */
export interface ListOwner {
  token: string | null;
  scopeKey: string | null;
  userId: number | null;
  /** Another user has signed in since, or nobody is. */
  hasLeft(): boolean;
}

export function currentOwner({ inputs }: DashboardContext): ListOwner {
  const { token } = inputs.get();
  const userId = resolveNodeCacheUserId(token);
  const hasLeft = () => resolveNodeCacheUserId(inputs.get().token) !== userId;
  return { token, scopeKey: buildNodeCacheScopeKey(token), userId, hasLeft };
}

/** No user sees the rows of another: neither those on screen nor those that all users once shared. */
export function keepUsersApart({ store, inputs, actions }: DashboardContext): Stop {
  void migrateLegacyNodeCache().then(({ cleared }) => {
    if (cleared) logApp('warn', '[cache-migration] cleared legacy unpartitioned node cache', { ref });
  });

  function followUser(token: string | null, previousToken: string | null): void {
    const previousUserId = resolveNodeCacheUserId(previousToken);
    const nextUserId = resolveNodeCacheUserId(token);
    if (nextUserId === previousUserId) return;
    if (previousUserId !== null) {
      store.set({ ipList: [], hasError: false });
      const facts = { previousUserId, nextUserId, ref };
      logApp('info', '[cache-migration] node-cache user switch detected — cleared in-memory ipList', facts);
    }
    if (token !== null) void actions.nodes.loadNodeList();
  }

  return inputs.watch(({ token }) => token, followUser);
}
