/*
 * Fetches the node list that an accepted record leads to, from the record's own address or,
 * without one, from the backend. Both ways end in readManifest, which also gives the hash that the
 * caller compares with the signed one. A bad address, status or body rejects.
 */
import { httpRequest, type HttpReply } from '@/platform/http';
import { backendFetch } from '@/utils/backend/fetch';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { asRecord, parseJson } from '@/utils/common/check';
import { startDeadline } from '@/utils/common/deadline';
import { sha256Hex } from '@/utils/common/hash';
import { stableStringify } from './canonical-json';
import { allowedManifestUrl, isBackendUrl, isSameAddress } from './hosts';

const MANIFEST_TIMEOUT_MS = 15_000;

export interface DiscoveryManifest {
  nodes: readonly unknown[];
  canonicalHash: string;
}

async function readManifest(reply: HttpReply): Promise<DiscoveryManifest> {
  if (!reply.ok) throw new Error(`manifest HTTP ${reply.status}`);
  const body = asRecord(parseJson(await reply.text()));
  // The list may come bare or inside data. The hash covers what is inside, so
  // {"data":{"nodes":[]}} and {"nodes":[]} give the same one.
  const content = asRecord(body?.['data'] ?? body);
  const nodes = content?.['nodes'];
  if (!Array.isArray(nodes)) throw new Error('manifest payload malformed');
  return { nodes, canonicalHash: `sha256:${sha256Hex(stableStringify(content))}` };
}

async function fetchManifestViaUrl(url: string, token: string): Promise<DiscoveryManifest> {
  if (!allowedManifestUrl(url)) throw new Error('manifest_url host not allowlisted');
  const deadline = startDeadline(MANIFEST_TIMEOUT_MS);
  try {
    const reply = await httpRequest(url, {
      headers: { Accept: 'application/json', ...(isBackendUrl(url) && { Authorization: `Bearer ${token}` }) },
      redirect: 'error',
      signal: deadline.signal,
    });
    // A client may follow redirects in spite of redirect: 'error', so the address that answered is
    // checked before the body is read.
    const answered = reply.url || url;
    if (!allowedManifestUrl(answered)) throw new Error('manifest_url redirected to non-allowlisted host');
    if (!isSameAddress(answered, url)) throw new Error('manifest_url redirected');
    // Without await, the deadline would end before the body has been read.
    return await readManifest(reply);
  } finally {
    deadline.end();
  }
}

async function fetchManifestViaBackend(token: string): Promise<DiscoveryManifest> {
  const reply = await backendFetch(apiRoutes[ROUTE_KEYS.nodeManifestRoute], {
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    timeoutMs: MANIFEST_TIMEOUT_MS,
  });
  return readManifest(reply);
}

export function fetchManifest(url: string | null, token: string): Promise<DiscoveryManifest> {
  return url ? fetchManifestViaUrl(url, token) : fetchManifestViaBackend(token);
}
