import { parseUrl } from '@/utils/common/check';
import { utf8Decode } from '@/utils/common/codec';
import { EXIT_CODES, PAGE_HEADERS } from '@/utils/probes/records';
import {
  timedRequest,
  type ReplyHead,
  type RequestFailure,
  type RequestFailureKind,
  type RequestOutcome,
} from '@/utils/probes/request';
import { getVpnProbeScope } from '@/utils/probes/scope';
import type { ReachSite } from '@/utils/routing/content-reach';
import { findTitle, isAntibotTitle, livestreamDjb2Hash } from './title';

const TIMEOUT_MS = 5_000;
const BODY_LENGTH_CAP = 4096;
const MOST_BYTES_A_CHARACTER = 4;

type TransportFailMode = 'timeout' | 'timeout_body' | 'dns_fail' | 'rst' | 'tls_alert' | 'network_fail' | 'fetch_error';

export interface ReachProbeResult extends ReachSite {
  /** 0 when no reply came. */
  httpCode: number;
  redirectChainClass: 'none' | 'direct_200' | 'cdn_redirect_200' | 'error_code';
  titlePresence: 'empty' | 'extracted' | 'antibot_splash_suspected';
  titleLen: number;
  titleHash: number;
  tlsHandshakeClass: 'ok' | 'timeout' | 'rst' | 'alert' | 'unknown';
  dnsResolutionClass: 'noerror' | 'nxdomain' | 'unknown';
  failmode: 'ok' | `http_${number}` | TransportFailMode;
  exitCode: number;
  elapsedMs: number;
  walledStatus: 'reached' | 'splash_only' | 'ambiguous' | 'blocked';
  bodyLen: number;
  cfMitigated: boolean;
  datadomeChallenged: boolean;
}

type Findings = Pick<ReachProbeResult, 'failmode'> & Partial<ReachProbeResult>;

const NOTHING_SEEN = {
  httpCode: 0,
  redirectChainClass: 'none',
  titlePresence: 'empty',
  titleLen: 0,
  titleHash: 0,
  tlsHandshakeClass: 'unknown',
  dnsResolutionClass: 'unknown',
  exitCode: EXIT_CODES.complete,
  walledStatus: 'ambiguous',
  bodyLen: 0,
  cfMitigated: false,
  datadomeChallenged: false,
} as const;

const TIMED_OUT: Findings = { failmode: 'timeout', tlsHandshakeClass: 'timeout', exitCode: EXIT_CODES.timeout };
const NO_CONNECTION: Findings = { failmode: 'network_fail', exitCode: EXIT_CODES.connection };
const OTHER_FAILURE: Findings = { failmode: 'fetch_error', exitCode: EXIT_CODES.other };
const FAILURES: Record<RequestFailureKind, Findings> = {
  aborted: TIMED_OUT,
  timeout: TIMED_OUT,
  dns: { failmode: 'dns_fail', dnsResolutionClass: 'nxdomain', exitCode: EXIT_CODES.dns },
  reset: { failmode: 'rst', tlsHandshakeClass: 'rst', exitCode: EXIT_CODES.receive },
  tls: { failmode: 'tls_alert', tlsHandshakeClass: 'alert', exitCode: EXIT_CODES.tls },
  refused: NO_CONNECTION,
  network: NO_CONNECTION,
  redirect: OTHER_FAILURE,
  unreadable: OTHER_FAILURE,
};

const answered = ({ status }: ReplyHead) =>
  ({ httpCode: status, tlsHandshakeClass: 'ok', dnsResolutionClass: 'noerror' }) as const;

function judgeFailure(failure: RequestFailure): Findings {
  if (failure.phase === 'body' && failure.timedOut) {
    return { ...answered(failure.head), failmode: 'timeout_body', exitCode: EXIT_CODES.timeout };
  }
  return { ...FAILURES[failure.kind], walledStatus: 'blocked' };
}

function judgeRefusal(head: ReplyHead): Findings {
  return { ...answered(head), failmode: `http_${head.status}`, redirectChainClass: 'error_code' };
}

async function judgePage(url: string, head: ReplyHead, page: Uint8Array): Promise<Findings> {
  const carries = (...names: string[]) => names.some((name) => head.header(name));
  const cfMitigated = carries('cf-mitigated', 'cf-chl-bypass', 'cf-chl-out');
  const datadomeChallenged = carries('x-datadome', 'x-dd-b') || /datadome/i.test(head.header('set-cookie') ?? '');
  const wasRedirected = head.url !== '' && parseUrl(head.url)?.href !== parseUrl(url)?.href;
  const beginning = utf8Decode(page.subarray(0, BODY_LENGTH_CAP * MOST_BYTES_A_CHARACTER));
  const title = await findTitle(page);
  const isAntibot = isAntibotTitle(title);
  return {
    ...answered(head),
    failmode: 'ok',
    redirectChainClass: wasRedirected ? 'cdn_redirect_200' : 'direct_200',
    bodyLen: Math.min(beginning.length, BODY_LENGTH_CAP),
    cfMitigated,
    datadomeChallenged,
    ...(title !== '' && {
      titlePresence: isAntibot ? 'antibot_splash_suspected' : 'extracted',
      titleLen: title.length,
      titleHash: livestreamDjb2Hash(title),
      walledStatus: 'reached',
    }),
    ...((isAntibot || cfMitigated || datadomeChallenged) && { walledStatus: 'splash_only' }),
  };
}

/** The page is null when the status is a refusal. */
async function judge(url: string, outcome: RequestOutcome<Uint8Array | null>): Promise<Findings> {
  if (outcome.failed) return judgeFailure(outcome);
  return outcome.value ? judgePage(url, outcome.head, outcome.value) : judgeRefusal(outcome.head);
}

/** Fetches a host's root page: how far the exchange got, and whether the page is the site's own. Never rejects. */
export async function probeLivestreamReachOnce({ label, host, expectedBlocked }: ReachSite): Promise<ReachProbeResult> {
  const url = `https://${host}/`;
  const request = { headers: PAGE_HEADERS, signal: getVpnProbeScope().signal, timeoutMs: TIMEOUT_MS };
  const outcome = await timedRequest(url, request, (reply) =>
    reply.status >= 200 && reply.status < 400 ? reply.bytes() : null,
  );
  const findings = await judge(url, outcome);
  // The time is the site's own: the page's wait for its turn to be read is not in it.
  return { label, host, expectedBlocked, ...NOTHING_SEEN, ...findings, elapsedMs: outcome.elapsedMs };
}
