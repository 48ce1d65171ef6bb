import type { AggregateGroup } from './classify';

const TIME = '(?:[+\\d]\\S* +){0,3}';
const LEVEL = '(?:\\[(?:info|debug|trace)\\]|(?:info|debug|trace)(?:\\[\\d+\\])?) +';
const CONNECTION_ID = '(?:\\[\\d+ [\\d.]+m?s\\] )?';
/** Words of the rules that come before those for routine lines, and of what the engine session listens for. */
const NOTHING_TELLING = '(?![^\\n]*(?:dial|tls|handshake|available|urltest|denied))';

const TUN_ROUTE = [
  'inbound/tun\\[tun-in\\]: inbound (?:packet )?connection (?:from|to) \\S+',
  'router: sniffed (?:packet )?protocol: \\S+(?: \\w+: \\S+)*',
  `(?:router: match\\[\\d+\\] (?:inbound=tun-in|protocol=)|dns: (?:lookup|exchanged?) )${NOTHING_TELLING}[^\\[\\n]*`,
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
const ROUTINE = new RegExp(`${TIME}${LEVEL}${CONNECTION_ID}(?:(${TUN_ROUTE})|(${CONNECTION})|${URLTEST})(?![^\\n])`, 'iy');

/** The group of the line that begins there, or null when the rules must decide. */
export function routineGroupAt(text: string, from: number): AggregateGroup | null {
  ROUTINE.lastIndex = from;
  const found = ROUTINE.exec(text);
  if (!found) return null;
  if (found[1] !== undefined) return 'tun-route';
  return found[2] === undefined ? 'urltest-available' : 'connection-lifecycle';
}
