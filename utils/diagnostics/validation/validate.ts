import { logApp } from '@/utils/logger';
import { normalizeExpectedExitIps } from '@/utils/nodes/rows';
import { readEngineState } from '@/utils/probes/engine-state';
import { isLikelyPublicIp, isNodeSwitchInFlight } from '@/utils/probes/public-ip';
import { getVpnProbeScope, type VpnProbeScope } from '@/utils/probes/scope';
import { vedo } from '@/utils/tunnel/engine';
import { gatherEvidence } from './evidence';
import { judgeListedExit } from './listed-exit';
import { CANCELLED } from './results';
import type { SoftValidationOptions, SoftValidationResult } from './types';
import { judgeUnlistedExit } from './unlisted-exit';

const SOFT_VALIDATION_DEADLINE_MS = 25_000;

interface Question {
  previousIp: string | null | undefined;
  expectedExitIps: readonly string[];
  skipAllowlist: boolean;
}

/** The running checks, by the generation of their tunnel. */
const flights = new Map<number, Promise<SoftValidationResult>>();

async function judge(question: Question, scope: VpnProbeScope): Promise<SoftValidationResult> {
  const deadline = Date.now() + SOFT_VALIDATION_DEADLINE_MS;
  const evidence = await gatherEvidence(scope, deadline);
  if (!evidence) return CANCELLED;
  // The screen's placeholder is no address.
  const previousIp = question.previousIp && isLikelyPublicIp(question.previousIp) ? question.previousIp : null;
  if (question.skipAllowlist) return judgeUnlistedExit(evidence, previousIp, scope, deadline);
  return judgeListedExit(evidence, previousIp, normalizeExpectedExitIps(question.expectedExitIps));
}

/** Past a tunnel that the system has ended, every address and site answers as well. */
async function check(question: Question, scope: VpnProbeScope): Promise<SoftValidationResult> {
  const verdict = await judge(question, scope);
  return (await readEngineState()) === 'gone' ? CANCELLED : verdict;
}

/**
 * Checks whether traffic really leaves through the tunnel; whatever it finds, the tunnel stays.
 * `previousIp` is the address seen before the open. It takes five seconds at least, and a caller who
 * comes meanwhile gets the answer to the first one's question.
 */
export async function validateVpnDataPlaneSoft(
  previousIp?: string | null,
  expectedExitIps: readonly string[] = [],
  options: SoftValidationOptions = {},
): Promise<SoftValidationResult> {
  const question = { previousIp, expectedExitIps, skipAllowlist: options.softValidationSkip === true };
  if (isNodeSwitchInFlight()) {
    logApp('info', '[PublicIP] soft validation skipped (node switch in-flight)', question);
    return { ...CANCELLED, reason: 'node-switch-in-flight', throughput: vedo().getLatestThroughput() };
  }
  const scope = getVpnProbeScope();
  const { generation } = scope;
  const flight = flights.get(generation) ?? check(question, scope).finally(() => flights.delete(generation));
  flights.set(generation, flight);
  return flight;
}
