/*
 * Sends one HEAD request to the connectivity check address within the caller's scope and time
 * limit, and reduces the outcome to ok or an error kind. A failed request is returned, not thrown.
 */
import { GOOGLE_CONNECTIVITY_CHECK_URL } from '@/settings/google-reach';
import { timedRequest } from '@/utils/probes/request';
import type { VpnProbeScope } from '@/utils/probes/scope';
import { errorKindOf } from './error-kind';

/**
 * Testing ok narrows errorKind: null after a success, a text after a failure.
 */
export type ReachGateOutcome =
  | { ok: true; latencyMs: number; errorKind: null }
  | { ok: false; latencyMs: number; errorKind: string };

/** The smallest question whether Google is reached through this tunnel. */
export async function probeGoogleReachHttpOnce(scope: VpnProbeScope, timeoutMs: number): Promise<ReachGateOutcome> {
  const request = { method: 'HEAD', headers: { 'Cache-Control': 'no-cache' }, signal: scope.signal, timeoutMs };
  const outcome = await timedRequest(GOOGLE_CONNECTIVITY_CHECK_URL, request, ({ status }) => status);
  const latencyMs = outcome.elapsedMs;
  if (outcome.failed) return { ok: false, latencyMs, errorKind: errorKindOf(outcome) };
  const status = outcome.value;
  // Statuses from 200 to 399 pass, so an answer of 404 fails as http_404 although the network was
  // reached.
  if (status < 200 || status >= 400) return { ok: false, latencyMs, errorKind: `http_${status}` };
  return { ok: true, latencyMs, errorKind: null };
}
