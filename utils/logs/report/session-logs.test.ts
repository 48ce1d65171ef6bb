/*
 * Drives a simulated dashboard and engine through long sessions, sends a report and then searches
 * the log files, the report and the console calls for texts that must not be there. The first test
 * looks for visited sites, the second for credentials and the profile's outbounds. Both also look
 * for texts that must be in the report, so that an empty one cannot pass.
 */
import { writeLine, type EngineLine } from '@/platform/simulated/log-lines';
import { openDashboard, pass } from '@/tests/fixtures/dashboard';
import { contents } from '@/tests/platform/files';
import { native } from '@/tests/platform/native-modules';
import { apiFetch } from '@/utils/api-interceptor';
import { parseJson } from '@/utils/common/check';
import { logger } from '@/utils/logger';
import type * as LogReport from '.';

// The dashboard's fixture keeps reports from going out.
const { reportLogs } = jest.requireActual<typeof LogReport>('.');

/**
 * Matches anywhere in a name and in any case, so that accessToken counts as well as token.
 */
const SECRET_NAME = /token|password|uuid|publicKey|shortId/i;

/** The texts under names of credentials and keys, however deep. */
function secretsIn(value: unknown, name = ''): string[] {
  if (typeof value === 'string') return SECRET_NAME.test(name) ? [value] : [];
  if (typeof value !== 'object' || value === null) return [];
  // Items of an array go by the array's name, since their own keys are only indexes: { tokens:
  // ['a'] } gives ['a'].
  return Object.entries(value).flatMap(([key, item]) => secretsIn(item, Array.isArray(value) ? name : key));
}

/** What the engine says of one connection to a site, and of the lookups before it. */
function linesOfVisit(connection: number, host: string, ip: string): EngineLine[] {
  // Host and address come in several surroundings, such as a trailing dot, a port, brackets or a
  // rule's key and value, because a redaction that knows one form may miss another.
  const said: [EngineLine['level'], string][] = [
    ['DEBUG', `dns: lookup domain ${host}`],
    ['DEBUG', `dns: exchange ${host}. IN A`],
    ['INFO', `dns: exchanged A ${host}. 300 IN A ${ip}`],
    ['INFO', `dns: cached A ${host}. 299 IN A ${ip}`],
    ['INFO', `dns: cached SOA ${host}. 299 IN SOA ns.${host}. admin.${host}. 1 2 3 4 5`],
    ['INFO', `dns: lookup succeed for ${host}: ${ip}`],
    ['INFO', `inbound/tun[tun-in]: inbound connection to ${ip}:443`],
    ['DEBUG', `router: sniffed protocol: tls, domain: ${host}, client: chrome`],
    ['DEBUG', `router: match[3] inbound=tun-in domain_suffix=${host} => route(select)`],
    ['INFO', `outbound/trojan[trojan]: outbound connection to ${host}:443`],
    ['INFO', `outbound/hysteria2[hysteria2]: outbound packet connection to [2001:db8::${connection}]:443`],
    ['DEBUG', 'connection: connection upload finished'],
  ];
  return said.map(([level, text]) => ({ level, text, connection }));
}

test('eight hours of browsing leave no site that was visited in a log file, a report or on the console', async () => {
  jest.useFakeTimers();
  const printed = [jest.spyOn(console, 'log'), jest.spyOn(console, 'warn'), jest.spyOn(console, 'error')];
  contents.clear();
  const { actions, engine, service, close } = await openDashboard();
  await pass(4_500);
  actions.connect.handleKeloConnect();
  await pass(20_000);
  const visited: string[] = [];
  const ownLog: string[] = [];
  // After each of the 120 visits the clock jumps four minutes, which makes 480 minutes or eight
  // hours. The jump itself runs no timers; the two seconds that follow do.
  for (let visit = 1; visit <= 120; visit++) {
    const [host, ip] = [`site-${visit}.example`, `198.18.7.${visit}`];
    // The bracket ends the address as in the engine's line, so that 2001:db8::1 is not found
    // inside 2001:db8::12.
    visited.push(host, ip, `2001:db8::${visit}]`);
    // All four mixes of wrapping and color come round every six visits: visit 1 has neither, 2 is
    // wrapped, 3 is colored and 6 is both.
    const form = { wrapped: visit % 2 === 0, colored: visit % 3 === 0 };
    for (const line of linesOfVisit(visit, host, ip)) {
      engine.log(line, form);
      ownLog.push(writeLine(line, visit, form.colored));
    }
    // The phone sleeps between two visits.
    jest.setSystemTime(Date.now() + 4 * 60_000);
    await pass(2_000);
  }
  close();
  contents.set('cache/stderr.log', new TextEncoder().encode(ownLog.join('\n')));
  // Time has to pass beside the report, because its limits run on the fake clock.
  await Promise.all([reportLogs('auto', { fullSession: true }), pass(30_000)]);
  await logger.flush();

  // This file was filled with the raw lines and so names every site itself. It has served the
  // report by now and must go before the files are searched.
  contents.delete('cache/stderr.log');
  const files = Array.from(contents.values(), (bytes) => new TextDecoder().decode(bytes));
  const reported = JSON.stringify(service.state.reports.logReports);
  for (const text of [...files, reported, JSON.stringify(printed.map((print) => print.mock.calls))]) {
    expect(visited.filter((site) => text.includes(site))).toEqual([]);
  }
  // The summaries show that the lines of the visits did reach the report, in counted form.
  for (const group of ['tun routing/sniff', 'connection upload/download lifecycle']) {
    expect(reported).toContain(`[singbox-summary] ${group} count=`);
  }
});

test('a whole session, with its failures, leaves no credential or profile in a log file, a report or on the console', async () => {
  jest.useFakeTimers();
  const printed = [jest.spyOn(console, 'log'), jest.spyOn(console, 'warn'), jest.spyOn(console, 'error')];
  contents.clear();
  const { actions, engine, service, close } = await openDashboard();
  // The spy has to be in place before the first connect, so that no loaded profile is missed when
  // the secrets are gathered.
  const loaded = jest.spyOn(native.box as { setProfile(profile: string): unknown }, 'setProfile');
  await pass(4_500);
  actions.connect.handleKeloConnect();
  await pass(20_000);
  for (const line of [engine.lines.handshakeFailed(1), engine.lines.dial(2, 'vless', 'a')]) engine.log(line, { colored: true });
  service.state.devices.expireAccessTokens();
  const calls = ['/api/v1/account/profile', '/api/missing'].map((path) => apiFetch(path, { password: 'hunter-22' }));
  // Whether the calls succeed does not matter, only what they leave in the logs. With allSettled a
  // failing one causes no unhandled rejection.
  void Promise.allSettled(calls);
  await pass(5_000);
  void actions.close.handleUserDisconnect();
  await pass(3_000);
  for (const fault of [{ refuse: 'NOT_FOUND' }, { transport: 'refused' } as const]) {
    service.faults.set('/api/*', fault);
    actions.connect.handleKeloConnect();
    await pass(30_000);
  }
  close();
  const profiles = loaded.mock.calls.map(([profile]) => profile);
  // The secrets are taken from the session's own bodies and profiles, so values made up during the
  // run are covered without a fixed list.
  const secrets = secretsIn([service.bodies, profiles.map(parseJson)]);

  // Otherwise the last fault set above would still be in force while the report is sent.
  service.faults.clear();
  contents.set('cache/stderr.log', new TextEncoder().encode(engine.ownLog.join('\n')));
  await Promise.all([reportLogs('manual', { fullSession: true }), pass(30_000)]);
  await logger.flush();
  const { logReports } = service.state.reports;
  expect(logReports).toMatchObject([{ compressed: true, report: { logs: [{ source: 'singbox' }, { source: 'app' }] } }]);
  const reported = JSON.stringify(logReports);
  for (const kind of ['請求時間', 'API 請求失敗', '[FireMarker]', '[singbox] LogEntry', '[singbox-summary]']) expect(reported).toContain(kind);

  // Unlike in the first test, stderr.log stays among the files that are searched.
  const files = Array.from(contents.values(), (bytes) => new TextDecoder().decode(bytes));
  const text = [...files, reported, JSON.stringify(printed.map((print) => print.mock.calls))].join('\n');
  // With too few secrets found, the next check would pass without proving much.
  expect(secrets.length).toBeGreaterThan(20);
  expect(secrets.filter((secret) => text.includes(secret))).toEqual([]);
  // Each further round of JSON encoding puts more backslashes before the quote, so any number of
  // them is allowed.
  const outboundList = /outbounds\\*":\[\{/;
  // Proves that the pattern does match a profile; without this, its absence from the logs would
  // say nothing.
  expect(profiles[0]).toMatch(outboundList);
  expect(text).not.toMatch(outboundList);
});
