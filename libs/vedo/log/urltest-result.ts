/** What a URL test found out about one leg. */
export interface UrltestResult {
  group: string;
  tag: string;
  isAvailable: boolean;
}

const RESULT = /outbound\/urltest\[([^\]]*)\]: outbound (\S+) (un)?available:/;
/** A test that was broken off, because the engine reloads or stops, tells nothing of the leg. */
const BROKEN_OFF = 'context canceled';

export function readUrltestResult(text: string): UrltestResult | null {
  const found = text.includes('available:') ? RESULT.exec(text) : null;
  if (!found || text.includes(BROKEN_OFF)) return null;
  const [, group = '', tag = '', un] = found;
  return { group, tag, isAvailable: un === undefined };
}
