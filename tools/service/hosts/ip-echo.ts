/*
 * Replies with the address that the client configuration finds for the request, as trace lines,
 * bare text or JSON.
 */
import {
  DIRECT_JSON_IP_URLS,
  JSON_IP_URL,
  PLAIN_IP_URLS,
  RAW_TRACE_PAGE_URL,
  TRACE_PAGE_URL,
} from '@/settings/public-ip';
import type { Stage } from './stage';

/** The services that tell a caller its own address. */
export function playIpEcho({ play, state: { clientConfig } }: Stage): void {
  const { callerIp } = clientConfig;
  const tracePages = [TRACE_PAGE_URL, RAW_TRACE_PAGE_URL];
  // The address is worked out anew for each request, not at set-up.
  play(tracePages, (request) => ({ status: 200, body: `fl=1\nip=${callerIp(request)}\n` }));
  play(PLAIN_IP_URLS, (request) => ({ status: 200, body: `${callerIp(request)}\n` }));
  play([JSON_IP_URL, ...DIRECT_JSON_IP_URLS], (request) => ({ status: 200, body: { ip: callerIp(request) } }));
}
