/*
 * Compares the probe results from before the tunnel with those taken through it, one state for
 * each compared key. `logDiagnosticDiff` derives the states first, then the error kinds and the
 * readable diff from them, logs the lot and, if the video site alone stays broken, announces that
 * before it returns.
 */
import { logApp } from '@/utils/logger';
import { announceYoutubeStillBroken } from '@/utils/diagnostics/events';
import type { PreflightDiagnosticResult, PreflightProbeResult } from './types';

const COMPARED_KEYS = ['dns_cf_doh', 'dns_google_doh', 'dns_system_youtube', 'tcp_google_443', 'tls_youtube'] as const;

type ComparedKey = (typeof COMPARED_KEYS)[number];
type ComparedRun = Partial<Pick<PreflightDiagnosticResult, ComparedKey>>;
type State = 'unchanged_ok' | 'BROKEN_BY_VPN' | 'FIXED_BY_VPN' | 'STILL_BROKEN' | 'missing';

export interface PreflightDiff {
  /** The state, and for a failure through the tunnel its kind in brackets. */
  diff: Record<ComparedKey, string>;
  states: Record<ComparedKey, State>;
  /** The tunnel carries connections, and yet not the video site. */
  shouldBannerYoutubeBroken: boolean;
  postErrorKinds: Partial<Record<ComparedKey, string>>;
}

/**
 * A probe absent from either run gives 'missing', so a probe that was not run is not taken for a
 * failure.
 */
function stateOf(before: PreflightProbeResult | undefined, after: PreflightProbeResult | undefined): State {
  if (!before || !after) return 'missing';
  if (after.ok) return before.ok ? 'unchanged_ok' : 'FIXED_BY_VPN';
  return before.ok ? 'BROKEN_BY_VPN' : 'STILL_BROKEN';
}

const byKey = <Value>(valueOf: (key: ComparedKey) => Value) =>
  Object.fromEntries(COMPARED_KEYS.map((key) => [key, valueOf(key)])) as Record<ComparedKey, Value>;

/** What the tunnel mended and what it broke. Listeners hear of a video site that stays broken before this returns. */
export function logDiagnosticDiff(pre: ComparedRun, post: ComparedRun): PreflightDiff {
  const states = byKey((key) => stateOf(pre[key], post[key]));
  // Kept only where both runs have the probe. A passing probe can carry a kind too, as
  // `probeSystemDnsLookup` shows, which is why the diff below looks at the state before it adds
  // one.
  const postErrorKinds = byKey((key) => pre[key] && post[key]?.errorKind);
  const diff = byKey((key) => {
    const isBroken = states[key] === 'BROKEN_BY_VPN' || states[key] === 'STILL_BROKEN';
    return isBroken ? `${states[key]}(${postErrorKinds[key] || 'unknown'})` : states[key];
  });
  // Google's TCP probe must have failed before and pass now. If it passed in both runs its state
  // is 'unchanged_ok' and nothing is announced.
  const shouldBannerYoutubeBroken = states.tls_youtube === 'STILL_BROKEN' && states.tcp_google_443 === 'FIXED_BY_VPN';

  const line = `[PreflightDiagnostic] diff = ${JSON.stringify(diff)}`;
  logApp('info', line, { pre, post, diff, shouldBannerYoutubeBroken });
  if (shouldBannerYoutubeBroken) {
    const errorKind = postErrorKinds.tls_youtube;
    announceYoutubeStillBroken('[PreflightDiagnostic]', { source: 'preflight-diagnostic-diff', errorKind });
  }
  return { diff, states, shouldBannerYoutubeBroken, postErrorKinds };
}
