import { lines, toConsoleEvent, type EngineLine, type LineForm } from '@/platform/simulated/log-lines';
import { getExitSnapshot, recordExitSnapshot, resetExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { createLogWatch } from '.';

const receivers = {
  writeAppLog: jest.fn(),
  receiveMarker: jest.fn(),
  reportDeniedNode: jest.fn(),
  egressDied: jest.fn(),
};
let log: ReturnType<typeof createLogWatch>;
const hear = (line: EngineLine, form?: LineForm) => log.receive(toConsoleEvent(line, 12, form).message);
const pass = (seconds: number) => jest.advanceTimersByTime(seconds * 1_000);

beforeEach(() => {
  jest.useFakeTimers({ now: 1_700_000_000_000 });
  jest.clearAllMocks();
  resetExitSnapshot();
  log = createLogWatch({ ...receivers, fireMarker: jest.fn() });
});
afterEach(() => jest.useRealTimers());

test.each<LineForm>([{}, { wrapped: false }, { colored: true }, { wrapped: false, colored: true }])(
  'the legs of the pool come and go, in lines of the form %j',
  (form) => {
    const { pool } = log;
    expect(pool.getMemberRtMainPoolLegCount(toConsoleEvent(lines.available('trojan', 20), 0, form).message)).toBe(1);
    hear(lines.available('trojan', 20), form);
    hear(lines.available('sk6-direct', 30), form);
    hear(lines.available('hy2-ge-1', 30, 'google-egress'), form);
    hear(lines.unavailable('trojan'), form);
    hear(lines.unavailable('sk6-direct', 'context canceled'), form);
    hear(lines.unavailable('sk6-anytls', 'context canceled'), form);
    pass(3);
    expect(pool.availableTags()).toEqual(['sk6-direct', 'hy2-ge-1']);
    expect([pool.getLastMainPoolAvailableTag(), pool.getPoolMutatedAgeMs()]).toEqual(['sk6-direct', 3_000]);
    expect(pool.getMemberRtMainPoolLegCount()).toBe(3);

    log.beginOpen();
    expect([pool.getMemberRtMainPoolLegCount(), pool.getMainPoolUrltestTagCount()]).toEqual([0, 3]);
    expect([pool.getUrltestPoolSize(), pool.getPoolMutatedAgeMs()]).toEqual([2, -1]);
    const answers = [lines.unavailable('trojan', 'context canceled'), lines.unavailable('trojan'), lines.available('trojan', 20)];
    expect(answers.map((line) => (hear(line, form), pool.hasMainPoolAnswered()))).toEqual([null, false, true]);
    log.forget();
    expect([pool.getUrltestPoolSize(), pool.getMainPoolUrltestTagCount()]).toEqual([0, 0]);
    expect([pool.getLastMainPoolAvailableAtMs(), pool.getLastMainPoolAvailableTag()]).toEqual([0, '']);
  },
);

test.each([
  ['sk6-anytls-2', 'sk6-anytls'],
  ['vless-fb-p3', 'vless-fb'],
  ['vless-reality', 'vless-reality'],
  ['reality-7', 'vless-reality'],
  ['trojan', null],
])('the chosen leg %s is called %s, whatever other groups choose', (tag, name) => {
  const selected = () => [log.selection.getSelectedSubOutboundRaw(), log.selection.getSelectedSubOutbound()];
  hear(lines.selected(tag));
  hear(lines.selected('none'));
  expect(selected()).toEqual([tag, name]);
  hear(lines.selected('hy2-ge-1', 'google-egress'));
  expect(selected()).toEqual(['hy2-ge-1', name]);
});

describe('denials', () => {
  const report = (deniedLines: number, deniedConns: number, reason: string) => ({ deniedLines, deniedConns, reason });

  test('five in a minute are reported at once, and only once', () => {
    recordExitSnapshot({ nodeId: 12 });
    [1, 1, 2, 3].forEach((connection) => hear(lines.denied(connection)));
    expect(receivers.reportDeniedNode).not.toHaveBeenCalled();
    hear(lines.probeDenied('trojan'));
    hear(lines.denied(4));
    log.forget();
    expect(receivers.reportDeniedNode.mock.calls).toEqual([[12, report(5, 4, 'threshold_reached')]]);
  });

  test('fewer are reported when their window ends', () => {
    recordExitSnapshot({ nodeId: 12 });
    hear(lines.denied(1));
    recordExitSnapshot({ nodeId: 13 });
    hear(lines.denied(2));
    expect(log.authorization.getMemberAuthzLastDeniedAtMs()).toBe(Date.now());
    pass(60);
    hear(lines.denied(3));
    log.forget();
    expect(receivers.reportDeniedNode.mock.calls).toEqual([
      [12, report(1, 1, 'node_changed')],
      [13, report(1, 1, 'window_rollover')],
      [13, report(1, 1, 'session_close')],
    ]);
    expect(log.authorization.getMemberAuthzLastDeniedAtMs()).toBe(0);
  });

  test.each([
    [lines.denied(1), 'denied', 'connection', 1],
    [lines.dnsDenied(1), 'denied', 'dns', 1],
    [{ ...lines.dnsDenied(1), level: 'DEBUG' as const }, 'denied', 'dns', 1],
    [lines.probeDenied('trojan'), 'denied', 'urltest', 1],
    [lines.authorizationUnavailable(1), 'unavailable', 'connection', 0],
  ])('%j is told as %s, seen on %s', (line, kind, source, deniedLines) => {
    const tell = jest.fn();
    log.authorization.setMemberAuthzDeniedHandler(tell);
    hear(line);
    expect(tell).toHaveBeenCalledWith(expect.objectContaining({ nodeId: 0, kind, source, deniedLines }));
  });
});

test('a stale ticket is told every five seconds at most, and when the clock was set back', () => {
  const tell = jest.fn();
  hear(lines.ticketExpired(1));
  log.staleTicket.setMemberStaleTicketHandler(tell);
  hear({ ...lines.ticketExpired(1), level: 'INFO' });
  expect(tell).not.toHaveBeenCalled();
  [0, 4, 1].forEach((seconds) => {
    pass(seconds);
    hear(lines.ticketExpired(1));
  });
  expect(tell).toHaveBeenCalledTimes(2);
  jest.setSystemTime(Date.now() - 86_400_000);
  hear(lines.ticketExpired(1));
  expect(tell).toHaveBeenCalledTimes(3);
});

test('the last egress leg dialled is part of the exit', () => {
  ['hy2-ge-4', 'vless-fb-w2-ge', 'vless-fb-2', 'trojan'].forEach((tag) => hear(lines.dial(1, 'vless', tag)));
  expect(log.egressDial.getMostRecentGeDialLeg()).toBe('vless-fb-w2-ge');
  expect(getExitSnapshot()?.leg).toBe('vless-fb-w2-ge');
});

describe('legs with an egress of their own', () => {
  const egress = (tag: string, answers: boolean) =>
    hear(answers ? lines.available(tag, 20, 'google-egress') : lines.unavailable(tag, 'timeout', 'google-egress'));
  const round = (main: boolean, ...answers: boolean[]) => {
    hear(main ? lines.available('trojan', 20) : lines.unavailable('trojan'));
    answers.forEach((answer, at) => egress(`hy2-ge-${at}`, answer));
    pass(180);
  };

  test('are dead when all fail for a while though others answer; that is told once an open', () => {
    round(true, false, false);
    expect(receivers.egressDied).not.toHaveBeenCalled();
    round(true, false, false);
    round(true, false, false);
    expect(receivers.egressDied).toHaveBeenCalledTimes(1);
    log.beginOpen();
    log.receive('[FireMarker.native] tag=sprint28-w5-ge-pool-empty-fastfail');
    expect(receivers.egressDied).toHaveBeenCalledTimes(2);
  });

  test('are not blamed for a dead network, nor while one of them answers', () => {
    round(true, true, true);
    round(false, false, false);
    round(false, false, false);
    round(true, false, true);
    round(true, true, false);
    expect(receivers.egressDied).not.toHaveBeenCalled();
  });
});

test('the run-time handler gets the lines that concern it, as they came, or all when it asks', () => {
  const [handle, wantsAny] = [jest.fn(), jest.fn(() => false)];
  log.runTimeLines.setMemberRtLineHandler(handle, wantsAny);
  const sniffed: EngineLine = { level: 'DEBUG', connection: 5, text: 'router: sniffed protocol: tls' };
  const dial = lines.dial(5, 'trojan', 'trojan');
  const wanted = [dial, lines.handshakeReset(5), lines.unavailable('trojan'), lines.reloaded()];
  [sniffed, lines.selected('trojan'), ...wanted].forEach((line) => hear(line));
  const forms = wanted.map((line) => [toConsoleEvent(line, 12).message.replace('[singbox] ', '')]);
  expect(handle.mock.calls).toEqual(forms);

  wantsAny.mockReturnValueOnce(true);
  hear(sniffed);
  expect(handle).toHaveBeenCalledTimes(5);
  log.runTimeLines.clearMemberRtLineHandler(() => undefined);
  handle.mockImplementation(() => {
    throw new Error('handler');
  });
  jest.spyOn(console, 'warn').mockImplementation();
  hear(lines.reloaded());
  log.runTimeLines.clearMemberRtLineHandler(handle);
  hear(lines.reloaded());
  expect(handle).toHaveBeenCalledTimes(6);
});

test.each(['', '[singbox] '])('a marker of the native part behind "%s" is no log line', (prefix) => {
  log.receive(`${prefix}[FireMarker.native] tag=sprint29-a1-domain-resolver doh_server=203.0.113.53 url=a=b`);
  log.receive(`${prefix}[FireMarker.native] sprint31-leg-disposition error=connection refused`);
  expect(receivers.receiveMarker.mock.calls).toEqual([
    ['sprint29-a1-domain-resolver', { doh_server: '203.0.113.53', url: 'a=b' }],
    ['sprint31-leg-disposition', { error: 'connection' }],
  ]);
  expect(receivers.writeAppLog).not.toHaveBeenCalled();
});

test('the app log gets telling lines as they came, and routine ones as counts', () => {
  hear(lines.handshakeFailed(1), { colored: true });
  hear({ level: 'DEBUG', text: 'cache-file: saved' });
  for (let connection = 0; connection < 51; connection++) hear(lines.dial(connection, 'trojan', 'trojan'));
  log.receive('some other output');
  const written = () => receivers.writeAppLog.mock.calls.map(([message]) => message);
  expect(written()).toEqual([
    toConsoleEvent(lines.handshakeFailed(1), 12, { colored: true }).message,
    expect.stringContaining('lifecycle count=50 '),
  ]);
  log.forget();
  expect(written().at(-1)).toContain('lifecycle count=1 ');
});
