/** One probe of a signed URL. */
export interface V1PoolAttempt {
  nameplate: string;
  success: boolean;
  tsMs: number;
}

/** The pool counts as exhausted when, of late, every probe failed and the failures span several edges. */
export function evaluateV1PoolExhausted(
  attempts: readonly V1PoolAttempt[],
  nowMs: number,
  { windowMs = 30_000, minAttempts = 3, minNameplates = 3 } = {},
) {
  const recent = attempts.filter(({ tsMs }) => tsMs >= nowMs - windowMs);
  const failed = recent.filter(({ success }) => !success);
  const failedNameplates = [...new Set(failed.map(({ nameplate }) => nameplate))].sort();
  const allFailed = recent.length >= minAttempts && failed.length === recent.length;
  return {
    shouldFire: allFailed && failedNameplates.length >= minNameplates,
    nameplateCount: failedNameplates.length,
    failedCount: failed.length,
    totalCount: recent.length,
    failedNameplates,
  };
}
