import { asFiniteNumber, asRecord, type JsonRecord } from '@/utils/common/check';
import { trimmed } from './config-values';
import { dialable, normalizePortNumber } from './endpoint';

export function compactAmneziawgConfig(config: JsonRecord) {
  const aw = asRecord(config.aw) ?? {};
  const pk = trimmed(aw.publicKey);
  const po = normalizePortNumber(aw.port, 51_820);
  const ep = dialable(aw.endpoint, po);
  if (aw.enabled !== true || !pk || !ep) return undefined;
  const mtu = Math.floor(asFiniteNumber(aw.mtu) ?? 0);
  return { pk, ep, po, psk: trimmed(aw.presharedKey), mtu: mtu >= 1280 && mtu <= 1500 ? mtu : undefined };
}
