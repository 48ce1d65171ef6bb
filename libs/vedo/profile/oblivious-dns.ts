import { asRecord, type JsonRecord } from '@/utils/common/check';
import { trimmed } from './config-values';

/** The two servers of oblivious name resolution: neither learns both who asks and what. */
export function compactOdohConfig(config: JsonRecord) {
  const odoh = asRecord(config.odoh) ?? {};
  const [pu, tu] = [trimmed(odoh.proxyUrl), trimmed(odoh.targetUrl)];
  const isUsable = odoh.enabled === true && pu?.startsWith('https://') && tu?.startsWith('https://');
  return isUsable ? { en: true, pu, tu } : undefined;
}
