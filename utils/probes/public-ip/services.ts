import { DIRECT_JSON_IP_URLS, JSON_IP_URL, PLAIN_IP_URLS, TRACE_PAGE_URL } from '@/settings/public-ip';
import { apiUrl } from '@/utils/backend/fetch';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { asRecord, asTrimmedText, parseJson } from '@/utils/common/check';

/** A service that answers with the address of its caller. */
export interface IpEchoService {
  url: string;
  /** Finds the address in the answer; what it finds is still to be checked. */
  read(body: string): string | null;
}

const readPlain = asTrimmedText;
const readTrace = (body: string) => asTrimmedText(/^ip=(.*)$/m.exec(body)?.[1]);

function readJson(body: string): string | null {
  const answer = asRecord(parseJson(body));
  return asTrimmedText(asRecord(answer?.['data'])?.['ip'] ?? answer?.['ip']);
}

/** By shape alone: private and impossible addresses pass too. */
const IP_SHAPES = [/^\d{1,3}(\.\d{1,3}){3}$/, /^[\da-f:]+$/i];

export const isLikelyPublicIp = (text: string): boolean => IP_SHAPES.some((shape) => shape.test(text));

export function servicesFor(throughTunnel: boolean): readonly IpEchoService[] {
  if (throughTunnel) {
    return [
      { url: TRACE_PAGE_URL, read: readTrace },
      ...PLAIN_IP_URLS.map((url) => ({ url, read: readPlain })),
      { url: JSON_IP_URL, read: readJson },
    ];
  }
  const path = apiRoutes[ROUTE_KEYS.backendMyIpRoute];
  return [...(path ? [apiUrl(path)] : []), ...DIRECT_JSON_IP_URLS].map((url) => ({ url, read: readJson }));
}
