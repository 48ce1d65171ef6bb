import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { fetchManifest } from './manifest';
import { readCachedDiscoveryPolicies, type DiscoveryPolicy } from './policies';
import { queryTxt } from './query';
import { parseTxtPayload } from './record';
import { storeSequence, verifyTxtPayload } from './verify';

export { cacheDnsTxtDiscoveryPolicies } from './policies';

interface Search {
  policy: DiscoveryPolicy;
  scopeKey: string;
  token: string;
}

/** The nodes behind the first good record that a resolver has; null when it has none. */
async function searchAt(name: string, endpoint: string, search: Search): Promise<readonly unknown[] | null> {
  const { policy, scopeKey, token } = search;
  for (const text of await queryTxt(name, endpoint)) {
    const payload = parseTxtPayload(text);
    const record = payload && (await verifyTxtPayload(payload, policy, scopeKey));
    if (!record) continue;
    const { kid, seq, payloadHash: expected, manifestUrl } = record;
    const { nodes, canonicalHash: actual } = await fetchManifest(manifestUrl, token);
    if (expected !== null && expected !== actual) {
      logApp('warn', 'DNS TXT discovery manifest hash mismatch', { kid, expected, actual });
      continue;
    }
    await storeSequence(scopeKey, record);
    logApp('info', 'DNS TXT discovery bootstrap accepted', { kid, seq, count: nodes.length });
    return nodes;
  }
  return null;
}

/**
 * Finds the nodes through signed DNS records when the backend's node list cannot be fetched.
 * Resolves to null when no record leads to them; rejects when the stored policies are broken.
 */
export async function resolveSignedTxtBootstrap(scopeKey: string, token: string): Promise<readonly unknown[] | null> {
  const policies = await readCachedDiscoveryPolicies(scopeKey);
  const places = policies.flatMap((policy) =>
    policy.names.flatMap((name) => policy.dohEndpoints.map((endpoint) => ({ policy, name, endpoint }))),
  );
  for (const { policy, name, endpoint } of places) {
    try {
      const nodes = await searchAt(name, endpoint, { policy, scopeKey, token });
      if (nodes) return nodes;
    } catch (error) {
      logApp('warn', 'DNS TXT discovery probe failed', { name, endpoint, err: errorMessage(error) });
    }
  }
  return null;
}
