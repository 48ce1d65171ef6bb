import { asRecord, asText, parseJson, parseUrl } from '@/utils/common/check';
import { base64Decode, utf8Decode } from '@/utils/common/codec';

const LINK_SCHEME = 'vless://';

function domainOfRecord(config: string): string | null {
  try {
    const { host, sni } = asRecord(parseJson(utf8Decode(base64Decode(config)))) ?? {};
    return asText(host) ?? asText(sni);
  } catch {
    return null; // Not Base64, so perhaps a link.
  }
}

/** The domain in front of a VLESS node, from its configuration as a Base64 record or as a link. */
export function extractVlessDomain(config: string): string | null {
  const domain = domainOfRecord(config);
  if (domain !== null || !config.startsWith(LINK_SCHEME)) return domain;
  const query = parseUrl(`https://${config.slice(LINK_SCHEME.length)}`)?.searchParams;
  return asText(query?.get('host')) ?? asText(query?.get('sni'));
}
