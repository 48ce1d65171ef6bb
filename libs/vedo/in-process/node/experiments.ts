import { asFiniteNumber, asList, asRecord } from '@/utils/common/check';
import { fnv1aOfText } from '@/utils/common/hash';
import { textList, trimmed } from '../../profile/config-values';

export const EXPERIMENTS = { CELL_DIRECT: 'EXP_CELL_DIRECT_2026H1', ANYTLS_ALTPORTS: 'EXP_ANYTLS_ALTPORTS_2026H1' };
const CONTROL = 'control';

interface ExperimentConfig {
  id: string;
  enabled: boolean;
  variants: readonly string[];
  /** One for each variant. */
  weights: readonly number[];
}

function weightsOf(value: unknown, variants: readonly string[]): number[] {
  const weights = asList(value).map((weight) => asFiniteNumber(weight) ?? -1);
  const isUsable = weights.length === variants.length && Math.min(...weights) >= 0 && Math.max(...weights) > 0;
  return isUsable ? weights : variants.map(() => 1);
}

export function parseExperimentConfigs(list: unknown): Map<string, ExperimentConfig> {
  const configs = asList(list).flatMap((element) => {
    const entry = asRecord(element) ?? {};
    const [id, variants] = [trimmed(entry.id), textList(entry.variants)];
    if (!id || variants.length === 0) return [];
    return [{ id, enabled: entry.enabled !== false, variants, weights: weightsOf(entry.weights, variants) }];
  });
  return new Map(configs.map((config) => [config.id, config]));
}

function drawVariant(subject: string, { id, variants, weights }: ExperimentConfig): string {
  const total = weights.reduce((sum, weight) => sum + weight);
  let place = ((fnv1aOfText(`${subject || 'anonymous'}:${id}`) % 10_000) / 10_000) * total;
  return variants[weights.findIndex((weight) => (place -= weight) < 0)] ?? CONTROL;
}

/** One subject always gets the same variant of an experiment. */
export function assignVariant(subject: string, config: ExperimentConfig | undefined) {
  const variant = config?.enabled ? drawVariant(subject, config) : CONTROL;
  return { experimentId: config?.id, variant, isControl: variant === CONTROL };
}
