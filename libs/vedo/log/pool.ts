import { MAIN_URLTEST_GROUP } from '@/settings/engine';
import { readUrltestResult, type UrltestResult } from './urltest-result';

const MOST_TAGS = 64;

function addTag(tags: Set<string>, tag: string): void {
  if (tags.size < MOST_TAGS) tags.add(tag);
}

/** The legs of the running tunnel as the engine's URL tests see them. */
export function createPool() {
  const available = new Set<string>();
  const mainSinceOpen = new Set<string>();
  const mainSinceClose = new Set<string>();
  let changedAt = 0;
  let lastMainAvailable = { at: 0, tag: '' };
  let hasMainAnswered: boolean | null = null;

  function noteAvailable(tag: string): void {
    if (available.has(tag)) return;
    available.add(tag);
    changedAt = Date.now();
  }

  return {
    noteAvailable,

    noteResult({ group, tag, isAvailable }: UrltestResult): void {
      if (isAvailable) noteAvailable(tag);
      else if (isAvailable === false && available.delete(tag)) changedAt = Date.now();
      if (group !== MAIN_URLTEST_GROUP) return;
      addTag(mainSinceOpen, tag);
      addTag(mainSinceClose, tag);
      if (isAvailable !== null) hasMainAnswered ||= isAvailable;
      if (isAvailable) lastMainAvailable = { at: Date.now(), tag };
    },

    beginOpen(): void {
      mainSinceOpen.clear();
      hasMainAnswered = null;
      changedAt = 0;
    },

    forget(): void {
      [available, mainSinceOpen, mainSinceClose].forEach((tags) => tags.clear());
      hasMainAnswered = null;
      changedAt = 0;
      lastMainAvailable = { at: 0, tag: '' };
    },

    availableTags: (): string[] => [...available],
    getUrltestPoolSize: (): number => available.size,
    getPoolMutatedAgeMs: (): number => (changedAt === 0 ? -1 : Date.now() - changedAt),
    getMainPoolUrltestTagCount: (): number => mainSinceClose.size,
    hasMainPoolAnswered: (): boolean | null => hasMainAnswered,
    getLastMainPoolAvailableAtMs: (): number => lastMainAvailable.at,
    getLastMainPoolAvailableTag: (): string => lastMainAvailable.tag,

    /** Legs of the main group named since the open, with the one in a line that is only being handed out. */
    getMemberRtMainPoolLegCount(line = ''): number {
      const result = readUrltestResult(line);
      const isNew = result?.group === MAIN_URLTEST_GROUP && !mainSinceOpen.has(result.tag);
      return Math.min(MOST_TAGS, mainSinceOpen.size + (isNew ? 1 : 0));
    },
  };
}
