import { keyValue } from '@/platform/key-value';
import type { JsonRecord } from '@/utils/common/check';
import { utf8Encode } from '@/utils/common/codec';
import { stableStringify } from './canonical-json';
import type { DiscoveryPolicy } from './policies';
import { checkTxtPayload, type SignedTxtRecord } from './record';
import { asSelector, decodeSignature, discoveryPublicKeyCandidatesForKid, isSignedWith } from './signature';

const sequenceKey = (scopeKey: string, kid: string) => `dns_txt_discovery_seq_v1:${scopeKey}:${kid}`;
const selectorKey = (scopeKey: string, kid: string) => `dns_txt_discovery_selector_v1:${scopeKey}:${kid}`;

async function readSequence(scopeKey: string, kid: string): Promise<number> {
  return Number(await keyValue.get(sequenceKey(scopeKey, kid))) || 0;
}

/** Refuses older records from now on. */
export async function storeSequence(scopeKey: string, { kid, seq }: SignedTxtRecord): Promise<void> {
  // Another search may have accepted a newer record meanwhile.
  const newest = Math.max(seq, await readSequence(scopeKey, kid));
  await keyValue.set(sequenceKey(scopeKey, kid), String(newest));
}

/** The record when the service has signed it for this app and it is no replay; null otherwise. */
export async function verifyTxtPayload(
  payload: JsonRecord,
  { expectedKid: kid }: DiscoveryPolicy,
  scopeKey: string,
): Promise<SignedTxtRecord | null> {
  const record = checkTxtPayload(payload, kid, await readSequence(scopeKey, kid));
  const { sig, ...content } = payload;
  const signature = decodeSignature(sig);
  if (!record || !signature) return null;
  const message = utf8Encode(stableStringify(content));
  const hint = asSelector(payload['selector']) ?? asSelector(await keyValue.get(selectorKey(scopeKey, kid)));
  for (const { key, selector } of discoveryPublicKeyCandidatesForKid(kid, hint)) {
    if (!(await isSignedWith(key, message, signature))) continue;
    // Without the hint the next search merely tries the keys in their usual order.
    if (selector) await keyValue.set(selectorKey(scopeKey, kid), selector).catch(() => undefined);
    return record;
  }
  return null;
}
