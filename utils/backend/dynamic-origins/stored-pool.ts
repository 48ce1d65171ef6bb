import { keyValue } from '@/platform/key-value';
import { asFiniteNumber, asRecord, parseJson } from '@/utils/common/check';
import { normalizeOrigin } from './origin';

const KEY = 'apiOrigins:pool:v1';

export interface DynamicOriginPool {
  origins: readonly string[];
  /** Time of the last accepted refresh. */
  checkedAt: number;
  /** Time at which the published text last differed from the one before. */
  changedAt: number;
  sha8: string;
}

/** The pool of an earlier run, less the origins that are none; null without any. */
export async function readPool(): Promise<DynamicOriginPool | null> {
  const stored = asRecord(parseJson((await keyValue.get(KEY)) ?? ''));
  const listed: unknown[] = Array.isArray(stored?.['origins']) ? stored['origins'] : [];
  const origins = listed.map(normalizeOrigin).filter((origin) => origin !== null);
  if (!stored || origins.length === 0) return null;
  const { checkedAt, changedAt, sha8 } = stored;
  return {
    origins,
    checkedAt: asFiniteNumber(checkedAt) ?? 0,
    changedAt: asFiniteNumber(changedAt) ?? 0,
    sha8: typeof sha8 === 'string' ? sha8 : '',
  };
}

export async function writePool(pool: DynamicOriginPool): Promise<void> {
  await keyValue.set(KEY, JSON.stringify(pool));
}
