import { DEFAULT_REJECT_QUIC_DOMAINS } from '@/settings/engine';
import { textList } from './config-values';

/** Domains that must not be reached over QUIC. */
export function parseRejectQuicDomains(list: unknown): readonly string[] {
  const domains = textList(list);
  return domains.length > 0 ? domains : DEFAULT_REJECT_QUIC_DOMAINS;
}
