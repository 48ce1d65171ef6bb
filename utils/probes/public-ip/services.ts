import {
  DIRECT_JSON_IP_URLS,
  JSON_IP_URL,
  PLAIN_IP_URLS,
  RAW_TRACE_PAGE_URL,
  TRACE_PAGE_URL,
} from '@/settings/public-ip';
import { apiUrl } from '@/utils/backend/fetch';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { asRecord, asTrimmedText } from '@/utils/common/check';

/** A service that answers with the address of its caller. */
export interface IpEchoService {
  name: string;
  url: string;
  responseType: 'json' | 'text';
  /** Finds the address in the answer; what it finds is still to be checked. Throws over JSON that is none. */
  extract(body: string): string | null;
}

type AnswerForm = Pick<IpEchoService, 'responseType' | 'extract'>;

const PLAIN: AnswerForm = { responseType: 'text', extract: asTrimmedText };

const TRACE: AnswerForm = { responseType: 'text', extract: (body) => asTrimmedText(/^ip=(.*)$/m.exec(body)?.[1]) };

/** The backend may wrap its answer in an envelope. */
const JSON_FIELD: AnswerForm = {
  responseType: 'json',
  extract(body) {
    const answer = asRecord(JSON.parse(body));
    return asTrimmedText(asRecord(answer?.['data'])?.['ip']) ?? asTrimmedText(answer?.['ip']);
  },
};

export const RAW_IP_SERVICE: IpEchoService = { name: 'cloudflare-trace-raw-ip', url: RAW_TRACE_PAGE_URL, ...TRACE };

export const CONNECTED_SERVICES: readonly IpEchoService[] = [
  { name: 'cloudflare-trace', url: TRACE_PAGE_URL, ...TRACE },
  { name: 'aws-checkip', url: PLAIN_IP_URLS[0], ...PLAIN },
  { name: 'ipify-v6-host', url: JSON_IP_URL, ...JSON_FIELD },
  { name: 'icanhazip', url: PLAIN_IP_URLS[1], ...PLAIN },
];

/** Put together at each use, as the backend's origin may have changed. */
export function disconnectedServices(): IpEchoService[] {
  const path = apiRoutes[ROUTE_KEYS.backendMyIpRoute];
  return [
    ...(path ? [{ name: 'backend-myip', url: apiUrl(path), ...JSON_FIELD }] : []),
    { name: 'ipify-v4', url: DIRECT_JSON_IP_URLS[0], ...JSON_FIELD },
    { name: 'ipinfo', url: DIRECT_JSON_IP_URLS[1], ...JSON_FIELD },
  ];
}

/** By shape alone: private and impossible addresses pass too. */
const IP_SHAPES = [/^\d{1,3}(\.\d{1,3}){3}$/, /^[\da-f:]+$/i];

export const isLikelyPublicIp = (text: string): boolean => IP_SHAPES.some((shape) => shape.test(text));
