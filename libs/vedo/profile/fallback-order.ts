import { array, is, nonempty, pattern, string, type, type Infer } from 'superstruct';
import { DEFAULT_FALLBACK_PRIORITY, FALLBACK_GROUP_KEYS, TAVMO_URLTEST_PLAN_CONSUMER } from '@/settings/engine';
import { fireMarker } from '@/utils/fire-marker';

/** The order in which the legs of a node are to be tried, as the service plans it. */
const UrltestPlanSchema = type({ protocols: nonempty(array(type({ tag: pattern(string(), /\S/) }))) });

type UrltestPlan = Infer<typeof UrltestPlanSchema>;

/** The known groups of the list in their order, or the default order when it names none. */
export function normalizeFallbackPriority(list: unknown): string[] {
  const named: unknown[] = Array.isArray(list) ? list : [];
  const known = named.filter((key): key is string => typeof key === 'string' && FALLBACK_GROUP_KEYS.includes(key));
  return known.length > 0 ? [...new Set(known)] : [...DEFAULT_FALLBACK_PRIORITY];
}

interface FallbackOrder {
  fp: string[];
  source: 'plan' | 'legacy';
  appliedPlan: UrltestPlan | null;
}

/** The fallback order of the plan, or of the node's own list where there is no valid plan. */
export function fallbackToLegacy(
  plan: unknown,
  legacyFallbackPriority: unknown,
  normalize: (list: unknown) => string[],
  consumesPlan = TAVMO_URLTEST_PLAN_CONSUMER,
): FallbackOrder {
  const fire = (reason: string) => fireMarker('urltest-plan-consumer-fired', { reason });
  if (consumesPlan && is(plan, UrltestPlanSchema)) {
    fire('applied');
    return { fp: normalize(plan.protocols.map(({ tag }) => tag)), source: 'plan', appliedPlan: plan };
  }
  if (consumesPlan) fire(plan == null ? 'absent' : 'schema-invalid');
  else fire('feature-flag-off');
  return { fp: normalize(legacyFallbackPriority), source: 'legacy', appliedPlan: null };
}
