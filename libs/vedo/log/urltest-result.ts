/** What a URL test found out about one leg. */
export interface UrltestResult {
  group: string;
  tag: string;
  /** Null for a test that was broken off, because the engine reloads or stops: it only names the leg. */
  isAvailable: boolean | null;
}

const RESULT = /outbound\/urltest\[([^\]]*)\]: outbound (\S+) (un)?available:/;
const BROKEN_OFF = 'context canceled';

export function readUrltestResult(text: string): UrltestResult | null {
  const found = text.includes('available:') ? RESULT.exec(text) : null;
  if (!found) return null;
  const [, group = '', tag = '', un] = found;
  return { group, tag, isAvailable: text.includes(BROKEN_OFF) ? null : un === undefined };
}
