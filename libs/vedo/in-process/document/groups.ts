import { GOOGLE_EGRESS_URLTEST_GROUP, MAIN_URLTEST_GROUP } from '@/settings/engine';
import { DEFAULT_URLTEST_URL } from '@/settings/in-process-profile';
import type { JsonRecord } from '@/utils/common/check';
import { detectDatacenterKindsInSeed } from '../egress/tiers';
import { tagsOf, type Outbound } from '../outbound';
import type { Random } from '../sources';
import type { EngineOptions } from './options';

const clamped = (value: number | undefined, least: number, most: number) =>
  value === undefined ? undefined : Math.round(Math.min(most, Math.max(least, value)));

/** A URL-test group and its members. One member alone has nothing to be compared with, and takes the group's tag. */
function group(tag: string, members: readonly Outbound[], test: () => JsonRecord): Outbound[] {
  if (members.length < 2) return members.map((member) => ({ ...member, tag }));
  return [{ type: 'urltest', tag, outbounds: tagsOf(members), ...test() }, ...members];
}

export function mainGroup(pool: readonly Outbound[], options: EngineOptions, random: Random): Outbound[] {
  const { urltestUrl = DEFAULT_URLTEST_URL, urltestConfig: tuning } = options;
  // The defaults vary a little, so that all phones do not test with one recognisable beat.
  const between = (least: number, most: number) => least + Math.floor(random() * (most - least + 1));
  return group(MAIN_URLTEST_GROUP, pool, () => ({
    url: urltestUrl,
    priority_tags: Object.fromEntries(pool.map(({ tag }, at) => [tag, (at + 1) * 10])),
    tolerance: clamped(tuning?.tolerance_ms, 50, 2_000) ?? between(180, 220),
    interval: `${clamped(tuning?.interval_ms, 5_000, 300_000) ?? 60_000 + between(50, 150)}ms`,
    idle_timeout: `${clamped(tuning?.idle_timeout_s, 30, 3_600) ?? 300}s`,
    interrupt_exist_connections: tuning?.interrupt_exist_connections ?? true,
  }));
}

/** A change of egress in the middle of a video costs more than a slower leg, so this group is slow to change. */
export function egressGroup({ googleEgressOutbounds: members = [], urltestUrl }: EngineOptions): Outbound[] {
  const hasDatacenterLegs = detectDatacenterKindsInSeed(members).size > 0;
  return group(GOOGLE_EGRESS_URLTEST_GROUP, members, () => ({
    url: urltestUrl ?? DEFAULT_URLTEST_URL,
    ...(hasDatacenterLegs
      ? { interval: '180s', tolerance: 2_000, idle_timeout: '600s' }
      : { interval: '120s', tolerance: 1_500, idle_timeout: '300s' }),
    interrupt_exist_connections: false,
  }));
}
