import type { AggregateGroup } from './classify';

/** The words of a routine line behind which a host or an address may follow. */
const WORDS = new RegExp(
  [
    'connection (?:from|to) ',
    'connection: connection (?:upload finished|download closed)',
    'router: (?:match\\[\\d+\\]|sniffed (?:packet )?protocol|found user(?: id)?)',
    'dns: \\w+ ',
  ].join('|'),
  'i',
);

/**
 * What a summary quotes of a routine line. The log is kept for weeks and goes up with reports,
 * so it must not tell which sites a member visits.
 */
export function sampleOf(group: AggregateGroup, line: string): string {
  if (group === 'close-trace' || group === 'urltest-available') return line;
  const words = WORDS.exec(line);
  return `${words ? line.slice(0, words.index + words[0].length) : ''}…`;
}
