import { resolveSignedTxtBootstrap } from '@/utils/backend/dns-discovery';
import { tokenManager } from '@/utils/credentials/token-manager';
import { logApp } from '@/utils/logger';
import { buildNodeCacheScopeKey, fetchLiveIpList, readIpList, type IpListNode } from '@/utils/nodes/rows';
import type { Run } from '../run';

/** A store that cannot be read counts as an empty one. */
export const readAccessToken = (run: Run): Promise<string | null> =>
  run.wait(tokenManager.getToken().catch(() => null));

export async function fetchNodesForReconnect(run: Run): Promise<IpListNode[]> {
  try {
    return readIpList(await run.wait(fetchLiveIpList()));
  } catch (error) {
    const token = await readAccessToken(run);
    const scopeKey = buildNodeCacheScopeKey(token);
    if (!token || !scopeKey) throw error;
    const discovered = readIpList(await run.wait(resolveSignedTxtBootstrap(scopeKey, token)));
    if (discovered.length === 0) throw error;
    logApp('warn', '[ReconnectManager] 節點 API 失敗，改用已驗簽 DNS TXT bootstrap');
    return discovered;
  }
}
