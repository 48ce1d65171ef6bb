import type { AggregateGroup } from './classify';

const TIME = '(?:[+\\d]\\S* +){0,3}';
const COLOUR = '(?:\\u001b\\[[\\d;]*m)?';
const LEVEL = `${COLOUR}(?:\\[(?:info|debug|trace)\\]|(?:info|debug|trace)${COLOUR}(?:\\[\\d+\\])?) +`;
const CONNECTION_ID = `(?:\\[${COLOUR}\\d+${COLOUR} [\\d.]+m?s\\] )?`;
/** No word of a routine line begins so: other rules come first for these, or the engine session listens for them. */
const TELLING = 'dial|tls|handshake|certificate|available|unavailable|urltest|denied';
const PLAIN_WORDS = `(?: (?!${TELLING})[^\\s\\[]+)+`;
/** Of the line, or of the wrapper in which the engine hands it over. */
const END = '(?:,\\})?(?![^\\n])';

const TUN_ROUTE = [
  'inbound/tun\\[tun-in\\]: inbound (?:packet )?connection (?:from|to) \\S+',
  'router: sniffed (?:packet )?protocol: \\S+(?: \\w+: \\S+)*',
  `(?:router: match\\[\\d+\\] (?:inbound=tun-in|protocol=\\w+)|dns: (?:lookup|exchanged?))${PLAIN_WORDS}`,
].join('|');

const URLTEST = 'outbound/urltest\\[[^\\[\\]\\s]+\\]: outbound \\S+ available: \\d+ms';

const CONNECTION = [
  'connection: connection (?:upload finished|download closed)',
  'outbound/[a-z\\d_-]+\\[[^\\[\\]\\s:]+\\]: outbound (?:packet )?connection to \\S+',
].join('|');

/**
 * A whole line of the kinds that make up most of a log, read in one look: a phone would
 * take seconds to put them all to the rules. Anything unusual makes a line not fit.
 */
const ROUTINE = new RegExp(`${TIME}${LEVEL}${CONNECTION_ID}(?:(${TUN_ROUTE})|(${CONNECTION})|${URLTEST})${END}`, 'iy');

/** The group of the line that begins there, or null when the rules must decide. */
export function routineGroupAt(text: string, from: number): AggregateGroup | null {
  ROUTINE.lastIndex = from;
  const found = ROUTINE.exec(text);
  if (!found) return null;
  if (found[1] !== undefined) return 'tun-route';
  return found[2] === undefined ? 'urltest-available' : 'connection-lifecycle';
}

const GRAVE = new RegExp(`${TIME}(?:panic|fatal|error|warn)\\[\\d+\\](?![^\\n]*\\[(?:info|debug|trace)\\])`, 'iy');

/** Whether the line that begins there, without colours, is plainly a warning or worse: an outage writes little else. */
export function isGraveAt(text: string, from: number): boolean {
  GRAVE.lastIndex = from;
  return GRAVE.test(text);
}
