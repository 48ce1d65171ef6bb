/*
 * Translates the kind of a failed request into the word used in reports, by one table lookup. The
 * table is a `Record` over all kinds, so a new kind does not compile until it has a word.
 */
import type { RequestFailureKind } from '@/utils/probes/request';

export type FetchFailMode =
  | 'timeout'
  | 'unknown'
  | 'dns_fail'
  | 'connect_refused'
  | 'reset'
  | 'tls_error'
  | 'network_failed';

const FAIL_MODES: Record<RequestFailureKind, FetchFailMode> = {
  aborted: 'timeout',
  timeout: 'timeout',
  dns: 'dns_fail',
  refused: 'connect_refused',
  reset: 'reset',
  tls: 'tls_error',
  network: 'network_failed',
  redirect: 'unknown',
  unreadable: 'unknown',
};

/** The word that reports have for a failed request. */
export function classifyFetchFailMode(kind: RequestFailureKind): FetchFailMode {
  return FAIL_MODES[kind];
}
