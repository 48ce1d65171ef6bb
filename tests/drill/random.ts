import { mulberry32 } from '@/utils/common/seeded-random';

/** The same numbers for the same seed, so that a failure can be played again. */
export function seededRandom(seed: number) {
  const next = mulberry32(Math.imul(seed, 0x9e3779b1));
  return {
    next,
    pick: <T>(choices: readonly [T, ...T[]]): T => choices[Math.floor(next() * choices.length)] ?? choices[0],
  };
}

export type Random = ReturnType<typeof seededRandom>;
