import { systemClock, type Clock } from '@/utils/common/clock';

export type Random = () => number;

/** All that makes two builds of one node differ. */
export interface BuildSources {
  clock: Pick<Clock, 'now'>;
  random: Random;
}

export const SYSTEM_SOURCES: BuildSources = { clock: systemClock, random: Math.random };
