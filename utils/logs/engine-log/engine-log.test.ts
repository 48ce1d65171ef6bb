import {
  classifySingboxLine,
  filterForwardedAppLogText,
  filterLongStderrText,
  filterSingboxStderrText,
  formatBatchedFailures,
  LogThrottle,
  parseSingboxStderrLine,
  shouldEmitFlowStats,
  SingboxBatchAggregator,
  StatusDedup,
  truncateAppLogDataField,
} from '.';
import { isGraveAt, routineGroupAt } from './routine-lines';

const [WARN, INFO, DEBUG] = [3, 4, 5];

test.each<[string, number | null]>([
  ['\u001b[31mFATAL\u001b[0m[0000] down', 1],
  ['2024-05-06T09:05:03 INFO[0012] the first [warn] in brackets wins', WARN],
  ['+0800 2024-05-06 debug x', DEBUG],
  ['information', null],
  ['', null],
])('the level of %j is %s', (line, level) => expect(parseSingboxStderrLine(line)?.level ?? null).toBe(level));

/** In the order of the rules, each with a text that a later rule would take too where there is one. */
const CASES: readonly (readonly [level: number, message: string, kind: string, reason: string])[] = [
  [DEBUG, '', 'drop', 'empty'],
  [WARN, 'close service', 'keep', 'level<=warn'],
  [DEBUG, 'outbound/x: outbound connection to a: dial tcp 1.2.3.4:5: i/o timeout', 'keep', 'dial-error'],
  [DEBUG, 'dns: lookup failed: TLS: bad Certificate', 'keep', 'dial-error'],
  [DEBUG, 'dns: lookup dial tcp 1.2.3.4:5: connection refused', 'keep', 'dial-error'],
  [DEBUG, 'outbound/urltest[p]: outbound a became the best', 'keep', 'urltest-decision'],
  [DEBUG, 'outbound/urltest[p]: outbound a unavailable: eof', 'keep', 'urltest-unavailable'],
  [INFO, 'outbound/urltest[p]: outbound a available: 12ms', 'aggregate', 'urltest-available-batch'],
  [DEBUG, ' close clash server completed (0.12s) ', 'aggregate', 'close-trace'],
  [DEBUG, 'inbound:  close tun', 'aggregate', 'close-trace'],
  [DEBUG, 'will close service', 'drop', 'debug-trace-noise'],
  [INFO, 'inbound/tun[tun-in]: inbound packet connection to 1.1.1.1:53', 'aggregate', 'tun-routing'],
  [DEBUG, 'router: match[12] protocol=dns => hijack-dns', 'aggregate', 'tun-routing'],
  [DEBUG, 'router: found user id: 7', 'aggregate', 'tun-routing'],
  [DEBUG, 'connection: connection download closed', 'aggregate', 'conn-lifecycle'],
  [INFO, 'outbound/vless[a b]: outbound multiplex udp connection to x:1', 'aggregate', 'routine-outbound-trace'],
  [DEBUG, '\u001b[36mdns\u001b[0m: cached AAAA a.example', 'aggregate', 'dns-cached'],
  [INFO, 'network: updated default interface', 'keep', 'level-info'],
  [DEBUG, 'network: updated default interface', 'drop', 'debug-trace-noise'],
];

test.each(CASES)('level %s, %j: %s (%s)', (level, message, kind, reason) =>
  expect(classifySingboxLine(level, message)).toMatchObject({ kind, reason }),
);

test('the quick look at a line never contradicts the rules', () => {
  const routine = [
    '[31415 0ms] inbound/tun[tun-in]: inbound connection from 172.19.0.1:1',
    'router: sniffed protocol: tls, domain: www.example.com',
    'dns: exchanged A a.example. 300 IN A 1.2.3.4',
    'connection: connection upload finished',
    '[31415 1.2s] outbound/vless[x]: outbound connection to a.example:443',
  ];
  const additions = ['', ' dial tcp 1.2.3.4:5: connection refused', ' [WARN] tls: handshake', ' urltest selected a'];
  const seen = new Set<string | null>();
  for (const message of [...routine, ...CASES.map(([, text]) => text)]) {
    for (const addition of additions) {
      const line = `2024-05-06T09:05:03 DEBUG[0012] ${message}${addition}`;
      const group = routineGroupAt(line, 0);
      seen.add(group);
      const { level, message: text } = parseSingboxStderrLine(line) ?? { level: 0, message: '' };
      if (group) expect(classifySingboxLine(level, text)).toMatchObject({ aggregateGroup: group });
    }
  }
  expect(seen).toEqual(new Set([null, 'tun-route', 'connection-lifecycle', 'urltest-available']));
});

test.each<[string, boolean]>([
  ['2024-05-06T09:05:03 ERROR[0012] dial\n[debug] of the next line', true],
  ['ERROR[0012] the [debug] in brackets wins', false],
  ['DEBUG[0012] said ERROR[0001] before', false],
])('%j is plainly grave: %s', (text, isGrave) => expect(isGraveAt(text, 0)).toBe(isGrave));

test('routine lines become summaries, telling ones stay as they were', async () => {
  const routine = Array.from({ length: 120 }, (_, at) => `INFO[${at}] outbound/vless[x]: outbound connection to h${at}:443`);
  const error = '\u001b[31mERROR\u001b[0m[0002] dial';
  const text = [...routine.slice(0, 60), error, '   ', 'no level here', 'DEBUG[0003] noise', ...routine.slice(60)].join('\n');
  const lines = filterSingboxStderrText(text).split('\n');
  const summary = (count: number, first: number) =>
    expect.stringMatching(
      new RegExp(`^\\[singbox-summary\\] connection upload/download lifecycle count=${count} durationMs=\\d+ samples=\\["INFO\\[${first}\\] outbound/vless\\[x\\]: outbound connection to …",`),
    );
  expect(lines).toEqual([summary(50, 0), error, 'no level here', summary(50, 50), summary(20, 100)]);
  expect((await filterLongStderrText(text)).split('\n')).toHaveLength(5);
  expect(filterSingboxStderrText('')).toBe('');
});

test('of the app log, only the engine lines that were forwarded at info level are filtered', () => {
  const forwarded = (level: string, entry: string) => `2024/5/6 09:05:03 | [${level}] | [singbox] LogEntry{Level:${entry},}`;
  const kept = forwarded('INFO ', '3,Message:close service');
  const other = forwarded('WARN ', '5,Message:noise');
  const text = [kept, forwarded('INFO ', '5,Message:close service'), '', other, forwarded('INFO ', '6,Message:noise'), ''];
  expect(filterForwardedAppLogText(text.join('\n')).split('\n')).toEqual([
    kept,
    '',
    other,
    '',
    expect.stringMatching(/^\[singbox-summary-flush\] \[singbox-summary\] sing-box close trace count=1 /),
  ]);
});

test('only long data of long lines is cut', () => {
  const line = (head: number, data: number) => `${'h'.repeat(head - 3)} | ${'d'.repeat(data)}`;
  expect(truncateAppLogDataField(line(148, 2_100))).toBe(line(148, 2_100));
  expect(truncateAppLogDataField(line(149, 2_100))).toBe(`${line(149, 2_048)}...[truncated 2048/2100 bytes]`);
  expect(truncateAppLogDataField(line(500, 2_048))).toBe(line(500, 2_048));
  expect(truncateAppLogDataField('x'.repeat(3_000))).toBe('x'.repeat(3_000));
});

test('a group is summed up after 50 lines or 30 seconds', () => {
  const groups = new SingboxBatchAggregator();
  for (let at = 1; at <= 7; at++) expect(groups.ingest('close-trace', `line ${at}`, 1_000)).toBeNull();
  expect(groups.peek('close-trace')).toEqual({ count: 7, samples: ['line 1', 'line 2', 'line 3', 'line 4', 'line 5'] });
  expect(groups.ingest('close-trace', 'late', 31_000)).toMatchObject({ count: 8, durationMs: 30_000 });
  expect(groups.flush('close-trace')).toBeNull();
});

test('unchanged values are let through every 30 seconds', () => {
  const status = new StatusDedup<string>();
  const emitted = [0, 10, 20, 30, 40, 50, 60].filter((second) => status.shouldEmit('started', second * 1_000));
  expect(emitted).toEqual([0, 30, 60]);
  expect(status.shouldEmit('stopped', 61_000)).toBe(true);

  const throttle = new LogThrottle(10);
  expect([throttle.shouldEmit('a', 0), throttle.shouldEmit('b', 5), throttle.shouldEmit('a', 9)]).toEqual([true, true, false]);
  throttle.reset('a');
  expect([throttle.shouldEmit('a', 9), throttle.shouldEmit('b', 9)]).toEqual([true, false]);
});

test('traffic is worth a line when it moves or has added up', () => {
  const still = { rxBytesPerSec: 0, txBytesPerSec: 0, uplinkTotalBytes: 1, downlinkTotalBytes: 1 };
  expect(shouldEmitFlowStats(still, false)).toBe(true);
  expect(shouldEmitFlowStats(still, true)).toBe(false);
  expect(shouldEmitFlowStats({ ...still, txBytesPerSec: 1 }, true)).toBe(true);
  expect(shouldEmitFlowStats({ ...still, uplinkTotalBytes: 1_048_575 }, true)).toBe(true);
  expect(formatBatchedFailures([{ name: 'a', error: 'x' }, { name: 'b', error: 'y' }])).toBe('[a:x, b:y]');
});
