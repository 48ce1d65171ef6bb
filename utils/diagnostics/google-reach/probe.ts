import { appInfo } from '@/platform/app-info';
import { GOOGLE_SEARCH_PAGE, GOOGLE_VIDEO_HOSTS, GOOGLE_VIDEO_PAGE } from '@/settings/google-reach';
import { errorMessage } from '@/utils/common/check';
import { reportExperiment } from '@/utils/connectivity-reporter';
import { logApp } from '@/utils/logger';
import { recordOutboundSuccess } from '@/utils/outbound-ban-list';
import { reportPoolHealthBotChallengeDetected } from '@/utils/pool-health';
import { isTunnelShut } from '@/utils/probes/engine-state';
import type { ProbedNode } from '@/utils/probes/records';
import { classCountsTowardBanList, classifyProbeBody, classShouldEmitChallengeEvent } from '@/utils/probes/site';
import { vedo } from '@/utils/tunnel/engine';
import { chargeOutbound } from './ban';
import {
  gap031ResolveAndRecord,
  MARKER_DRIFT,
  resolverUrl,
  timedFetch,
  timedFetchVerifyBody,
  type ReachFetchResult,
} from './fetches';

const EXPERIMENT_ID = 'google-reach-probe-2026h1';
const GOOGLE_REACH_PROBE_DELAY_MS = 5_000;
const DEVICE_NAME_LIMIT = 32;

const titled = (title: string) => `<title(?:\\s[^<>]*)?>${title}</title>`;

interface Page {
  url: string;
  domain: string;
  variant: string;
  /** What only the real page holds. */
  marker: RegExp;
}

const SEARCH: Page = {
  ...GOOGLE_SEARCH_PAGE,
  variant: 'http-google',
  marker: new RegExp(`${GOOGLE_SEARCH_PAGE.domain.replaceAll('.', '\\.')}|${titled('Google')}`, 'i'),
};
const VIDEO: Page = { ...GOOGLE_VIDEO_PAGE, variant: 'http-youtube', marker: new RegExp(titled('YouTube'), 'i') };

interface Run extends ProbedNode {
  deviceClass: string;
}

function readDeviceClass(): string {
  const name = appInfo.deviceName() || appInfo.deviceModel() || 'unknown';
  return /SM-F\d{3}/i.test(name) ? `samsung-fold-${name.toLowerCase()}` : `android-${name.slice(0, DEVICE_NAME_LIMIT)}`;
}

function report({ nodeId, protocol, deviceClass }: Run, variant: string, what: string, result: ReachFetchResult): void {
  const { ok, latencyMs, status, errorKind, bodyBytes } = result;
  const outcome = ok ? 'success' : 'fail';
  reportExperiment({ nodeId, experimentId: EXPERIMENT_ID, variant: `${variant}_${deviceClass}`, outcome, protocol });
  const data = { nodeId, ok, latencyMs, status, errorKind, bodyBytes, deviceClass };
  logApp(ok ? 'info' : 'warn', `[GoogleReachProbe] ${what}`, data);
}

async function probePage(run: Run, { url, domain, variant, marker }: Page) {
  const result = await timedFetchVerifyBody(url, marker);
  report(run, variant, `HTTP ${domain} (body-verify)`, result);
  const { status = 0, bodyBytes = 0, bodySlice: body = '', finalUrl = null, retryAfter = null } = result;
  const verdict = classifyProbeBody({ body, status, finalUrl, contentLength: bodyBytes, retryAfter, marker });
  return {
    domain,
    finding: { ...verdict, status, bodyBytes, finalUrl },
    // A redesign, a rate limit or a regional block is not the outbound's doing.
    isReachFailure: !result.ok && result.errorKind !== MARKER_DRIFT && classCountsTowardBanList(verdict.class),
  };
}

type ProbedPage = Awaited<ReturnType<typeof probePage>>;

function reportChallenge(nodeId: number, { domain, finding }: ProbedPage): void {
  if (!classShouldEmitChallengeEvent(finding.class)) return;
  const { class: challengeType, subClass, status: httpStatus, bodyBytes, finalUrl } = finding;
  try {
    const challenge = { target: domain, challengeType, subClass, httpStatus, bodyBytes, finalUrl };
    reportPoolHealthBotChallengeDetected({ nodeId, pool: 'google-egress', ...challenge });
  } catch (error) {
    logApp('warn', '[GoogleReachProbe] W2-B option-A emit failed', { err: errorMessage(error) });
  }
}

async function runProbe(node: ProbedNode): Promise<void> {
  if (await isTunnelShut()) return;
  const run = { ...node, deviceClass: readDeviceClass() };
  const { nodeId, deviceClass } = run;
  for (const host of GOOGLE_VIDEO_HOSTS) void gap031ResolveAndRecord(host);

  report(run, 'dns-google', 'DNS layer', await timedFetch(resolverUrl(SEARCH.domain)));
  const search = await probePage(run, SEARCH);
  const video = await probePage(run, VIDEO);
  for (const page of [search, video]) reportChallenge(nodeId, page);
  const findings = { google: search.finding, youtube: video.finding };
  logApp('info', '[GoogleReachProbe] body-class W2-B', { nodeId, deviceClass, ...findings });

  const outbound = vedo().getSelectedSubOutbound();
  // No request got out past a tunnel that has gone meanwhile, and that is not the outbound's doing.
  if (!outbound || (await isTunnelShut())) return;
  try {
    if (search.isReachFailure && video.isReachFailure) await chargeOutbound(nodeId, outbound);
    else await recordOutboundSuccess(outbound);
  } catch (error) {
    logApp('warn', '[GoogleReachProbe] ban-list update failed', { error: errorMessage(error) });
  }
}

/** Checks, shortly after a connect, whether Google's resolver and pages are reached. Nobody waits for a run. */
export function probeGoogleReachability(nodeId: number, protocol: string): void {
  if (!Number.isFinite(nodeId) || nodeId <= 0) return;
  setTimeout(() => {
    runProbe({ nodeId, protocol }).catch((error: unknown) =>
      logApp('warn', '[GoogleReachProbe] runProbe failed', { nodeId, error: errorMessage(error) }),
    );
  }, GOOGLE_REACH_PROBE_DELAY_MS);
}
