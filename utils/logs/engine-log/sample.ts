import type { AggregateGroup } from './classify';
import { withoutColours } from './level';

/** Of the lines that say where a connection goes: all words before that. */
const WORDS = new RegExp(
  [
    '^.*?(?:connection (?:from|to) ',
    'connection: connection (?:upload finished|download closed)',
    'router: (?:match\\[\\d+\\]|sniffed (?:packet )?protocol|found user(?: id)?)',
    'dns: \\w+ )',
  ].join('|'),
  'is',
);

/**
 * What a summary quotes of a routine line. The log is kept for weeks and goes up with reports,
 * so it must not tell which sites a member visits.
 */
export function sampleOf(group: AggregateGroup, line: string): string {
  if (group === 'close-trace' || group === 'urltest-available') return line;
  return `${WORDS.exec(withoutColours(line))?.[0] ?? ''}…`;
}
