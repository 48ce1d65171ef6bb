import { MAIN_URLTEST_GROUP } from '@/settings/engine';
import { getSubOutboundCanonicalNames, mapTagToProtocolFamily, tagToCanonicalSubOutbound } from '@/utils/tunnel/outbound-tags';
import type { EngineLine } from './engine-line';

const SELECTED =
  /(?:urltest\[([^\]]*)\]: )?(?:urltest selected (\S+)|outbound (\S+) (?:(?:became|was) )?(?:selected|switched))/;
const NOTHING = ['none', '<nil>'];

/** The name under which the app speaks of a leg; null for one that it has no name for. */
function legName(tag: string): string | null {
  const names = Object.values(getSubOutboundCanonicalNames());
  const known = tagToCanonicalSubOutbound(tag) ?? names.find((name) => name === tag);
  return known ?? (mapTagToProtocolFamily(tag) === 'vless-reality' ? 'vless-reality' : null);
}

/** The legs that the URL tests chose last. */
export function createSelection(noteAvailable: (tag: string) => void) {
  let latest: string | null = null;
  let main: string | null = null;

  return {
    observe({ text }: EngineLine): void {
      const found = text.includes('urltest') ? SELECTED.exec(text) : null;
      const tag = found?.[2] ?? found?.[3];
      if (tag === undefined || NOTHING.includes(tag)) return;
      noteAvailable(tag);
      latest = tag;
      const group = found?.[1] ?? MAIN_URLTEST_GROUP;
      if (group === MAIN_URLTEST_GROUP) main = tag;
    },

    forget(): void {
      latest = null;
      main = null;
    },

    /** The tag of the last choice in any group. */
    getSelectedSubOutboundRaw: (): string | null => latest,
    getSelectedSubOutbound: (): string | null => (main === null ? null : legName(main)),
  };
}
