import { INFO_LEVEL, WARN_LEVEL, withoutColours } from './level';

export type AggregateGroup = 'close-trace' | 'urltest-available' | 'tun-route' | 'connection-lifecycle';

type Classification =
  | { kind: 'keep' | 'drop'; reason: string }
  | { kind: 'aggregate'; reason: string; aggregateGroup: AggregateGroup };

const keep = (reason: string): Classification => ({ kind: 'keep', reason });
const drop = (reason: string): Classification => ({ kind: 'drop', reason });
const fold = (aggregateGroup: AggregateGroup, reason: string): Classification => ({
  kind: 'aggregate',
  reason,
  aggregateGroup,
});

const EMPTY = drop('empty');
const GRAVE = keep('level<=warn');
const OTHER_INFO = keep('level-info');
const NOISE = drop('debug-trace-noise');

const DIAL_ERROR = keep('dial-error');
const TUN_ROUTE = fold('tun-route', 'tun-routing');

const DIAL_FAILURES =
  'i/o timeout|connection refused|connection reset|operation was canceled|no route to host|network is unreachable';
const CLOSED_PARTS =
  'service|endpoint|inbound|outbound|router|connection|dns-router|dns-transport|network|certificate|cache-file|clash server|logger';

/**
 * For messages in lower case and below the warning level; the first pattern that fits
 * decides. Each one can only fit where its word stands, which is far quicker to find out.
 */
const RULES: readonly (readonly [word: string, pattern: RegExp, is: Classification])[] = [
  ['dial', new RegExp(`dial tcp \\S+: (?:${DIAL_FAILURES})|dialer to remote host \\S+ failed`), DIAL_ERROR],
  ['handshake', /handshake (?:failed|timeout)|tls[\s:].*handshake/, DIAL_ERROR],
  ['certificate', /tls[\s:].*certificate/, DIAL_ERROR],
  ['no available network interface', /no available network interface/, DIAL_ERROR],
  ['urltest', /urltest selected |urltest\[[^\]]+\]: outbound .*(?: became| switched| selected)/, keep('urltest-decision')],
  ['unavailable:', /outbound\/urltest\[[^\]]+\]: outbound \S+ unavailable:/, keep('urltest-unavailable')],
  [
    ' available: ',
    /outbound\/urltest\[[^\]]+\]: outbound \S+ available: \d+ms/,
    fold('urltest-available', 'urltest-available-batch'),
  ],
  [
    'close',
    new RegExp(
      `^\\s*(?:close (?:${CLOSED_PARTS})(?:\\s+completed\\s+\\(\\d+\\.\\d+s\\))?\\s*$|(?:in|out)bound:\\s+close\\s+\\S)`,
    ),
    fold('close-trace', 'close-trace'),
  ],
  ['inbound/tun[', /inbound\/tun\[tun-in\]: inbound (?:packet )?connection (?:from|to) /, TUN_ROUTE],
  [
    'router: ',
    /router: (?:match\[\d+\] (?:inbound=tun-in|protocol=)|sniffed (?:packet )?protocol|found user(?: id)?: \S)/,
    TUN_ROUTE,
  ],
  ['dns: ', /dns: (?:lookup|exchanged?) /, TUN_ROUTE],
  [
    'connection: connection ',
    /connection: connection (?:upload finished|download closed)/,
    fold('connection-lifecycle', 'conn-lifecycle'),
  ],
  [
    'outbound/',
    /outbound\/[a-z0-9_-]+(?:\[[^\]]+\])?: outbound (?:packet |multiplex (?:tcp |udp )?)?connection to /,
    fold('connection-lifecycle', 'routine-outbound-trace'),
  ],
  ['dns: cached ', /dns: cached [a-z\d]+ /, fold('tun-route', 'dns-cached')],
];

/** Judges a text in lower case and without colours. */
export function classifyText(level: number, text: string): Classification {
  if (level <= WARN_LEVEL) return GRAVE;
  const rule = RULES.find(([word, pattern]) => text.includes(word) && pattern.test(text));
  if (rule) return rule[2];
  return level === INFO_LEVEL ? OTHER_INFO : NOISE;
}

/** Decides whether a line of the engine's log stays, goes, or is counted with its like. */
export function classifySingboxLine(level: number, message: string): Classification {
  if (!message) return EMPTY;
  return level <= WARN_LEVEL ? GRAVE : classifyText(level, withoutColours(message).toLowerCase());
}
