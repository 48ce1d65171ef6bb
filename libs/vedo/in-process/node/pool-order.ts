import {
  ANYTLS_OUTBOUND_TYPE,
  GE_WORKER_GROUP_KEY,
  HYSTERIA2_OUTBOUND_TYPE,
  REALITY_PROTOCOL_TYPE,
  SK6_ANYTLS_TAG,
  SK6_OUTBOUND_TYPE,
  TAG_MATCH_GROUP_KEY,
  TROJAN_OUTBOUND_TYPE,
  VLESS_GE_TAG_PREFIX,
} from '@/settings/engine';
import { isRealityOutbound, type Outbound } from '../outbound';

const UNLISTED = 999;

/** The WebSocket legs have no group of their own here: they sort with sk6. */
function fallbackGroup(outbound: Outbound): string {
  const { tag, type } = outbound;
  if (tag.startsWith(VLESS_GE_TAG_PREFIX)) return GE_WORKER_GROUP_KEY;
  if (tag === SK6_ANYTLS_TAG || tag.includes(ANYTLS_OUTBOUND_TYPE)) return ANYTLS_OUTBOUND_TYPE;
  if (tag.includes(TAG_MATCH_GROUP_KEY)) return TAG_MATCH_GROUP_KEY;
  if (type === HYSTERIA2_OUTBOUND_TYPE || type === TROJAN_OUTBOUND_TYPE) return type;
  return isRealityOutbound(outbound) ? REALITY_PROTOCOL_TYPE : SK6_OUTBOUND_TYPE;
}

/** Outbounds of one group keep their order. */
export function orderFallbacks(outbounds: readonly Outbound[], priority: readonly string[]): Outbound[] {
  const place = (outbound: Outbound) => {
    const at = priority.indexOf(fallbackGroup(outbound));
    return at < 0 ? UNLISTED : at;
  };
  return [...outbounds].sort((a, b) => place(a) - place(b));
}
