import { gunzipSync } from 'node:zlib';
import { Gzip } from 'fflate';
import { facts } from '@/tests/platform/app-info';
import { contents } from '@/tests/platform/files';
import { reply, setHttpFetch } from '@/tests/platform/http';
import { native } from '@/tests/platform/native-modules';
import { tokenManager } from '@/utils/credentials/token-manager';
import { fireMarker } from '@/utils/fire-marker';
import { logApp, LOG_TAIL_MARKER, logger } from '@/utils/logger';
import { recordExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { provideEngine, type TunnelEngine } from '@/utils/tunnel/engine';
import { getLogReportUserMessage, provideReportSources, reportLogs, windowAppLogLines, type LogReportOptions } from '.';

interface Sent {
  trigger: string;
  requestId?: string;
  systemInfo: Record<string, unknown>;
  logs: { source: string; content: string; startTime?: string; endTime: string }[];
}

const NOW = new Date(2024, 4, 6, 9, 30, 0).getTime();
const stored = { code: 0, msg: '', data: { id: 12, stored: 1 } };

let answer = () => reply(200, stored);
let requests: { headers: Record<string, string>; body: string }[] = [];

const sent = (): Sent => JSON.parse(gunzipSync(Buffer.from(requests.at(-1)?.body ?? '', 'base64')).toString()) as Sent;
const contentOf = (source: string) => sent().logs.find((entry) => entry.source === source)?.content ?? '';
const writeEngineLog = (...lines: string[]) => contents.set('cache/stderr.log', new TextEncoder().encode(lines.join('\n')));
const writeAppLog = (text: string) => contents.set('documents/logs/app-2024-05-06.log', new TextEncoder().encode(text));

async function send(trigger: Parameters<typeof reportLogs>[0] = 'auto', options: LogReportOptions = {}) {
  const report = reportLogs(trigger, options);
  report.catch(() => undefined);
  await jest.advanceTimersByTimeAsync(30_000);
  return report;
}

beforeEach(async () => {
  jest.useFakeTimers({ now: NOW });
  for (const print of ['log', 'warn', 'error'] as const) jest.spyOn(console, print).mockImplementation();
  await logger.flush();
  contents.clear();
  requests = [];
  answer = () => reply(200, stored);
  native.box = { rc: { u: 'https://api.example', r: { n: '/logs' } } };
  setHttpFetch(async (_, { headers, body }) => {
    requests.push({ headers, body: String(body) });
    return answer();
  });
});

test('nothing to report is not sent', async () => {
  await expect(send()).rejects.toMatchObject({ code: 'empty_logs', retryable: false });
  expect(requests).toHaveLength(0);
});

test('no line that the system writes carries a secret into a report', async () => {
  const config = { outbounds: [{ type: 'trojan', password: 'SECRET-1' }], dns: {} };
  const ticket = 'vt_SECRET2abcdef';
  logApp('error', '[VEdo] setProfile failed', { profile: JSON.stringify(config), config, error: new Error(`token=${ticket}`) });
  logApp('error', 'API 請求失敗', { url: '/api/auth?refreshToken=SECRET-3&x=1', body: '{"password":"a\\"SECRET-4 x"}' });
  logApp('info', '[singbox] LogEntry{Level:3,Message:outbound/trojan[a]: {\\"password\\":\\"b SECRET-5\\"},}');
  logApp('info', 'import vless://SECRET-6@host:443?security=reality');
  fireMarker('vpn93-profile-digest', { profileSession: { token: 'SECRET 7' }, authorization: 'Bearer SECRET-8abc' });
  void logger.logApi({
    timestamp: new Date(NOW).toISOString(),
    method: 'POST',
    url: '/api/member/login?token=SECRET-9',
    requestTime: 1,
    responseTime: 1,
    error: 'Authorization: Basic U0VDUkVULTEwU0VDUkVU',
  });
  writeEngineLog(
    '2024-05-06T09:29:00 ERROR[0001] parse config: {"outbounds":[{"uuid":"SECRET-11","password":"c SECRET-12"}]}',
    '2024-05-06T09:29:00 WARN[0001] outbound/vless[x]: private_key = SECRET-13, retry',
    '2024-05-06T09:29:00 INFO[0001] outbound/vless[x]: outbound connection to a:443?token=SECRET-14',
  );
  await send('admin_request', { requestId: 'r-1', lastError: 'password: "d SECRET-15"' });
  const text = JSON.stringify(sent());
  expect(text.match(/SECRET.{0,20}|U0VDUkVU/g)).toBeNull();
  expect(text.match(/API 請求失敗|setProfile failed|parse config|vpn93-profile-digest|member\/login/g)).toHaveLength(6);
});

test('a report is signed with the session, and goes as plain JSON when it cannot be compressed', async () => {
  writeAppLog('線 "x"');
  jest.spyOn(tokenManager, 'getBearerToken').mockResolvedValueOnce('t-1');
  await send();
  expect(requests[0]?.headers).toMatchObject({ Authorization: 'Bearer t-1', 'X-Body-Transfer': 'base64' });

  jest.spyOn(Gzip.prototype, 'push').mockImplementationOnce(() => {
    throw new Error('out of memory');
  });
  await send();
  expect(requests[1]?.headers).not.toHaveProperty('X-Body-Transfer');
  expect(JSON.parse(requests[1]?.body ?? '')).toMatchObject({ logs: [{ content: expect.stringContaining('線 "x"') }] });
});

test('a windowed report holds the last minutes, a full one the whole day', async () => {
  const dial = (at: string) => `${at} ERROR[0001] dial`;
  writeEngineLog('ERROR before any time', dial('2024-05-06T09:19:59'), dial('2024-05-06T09:20:00'), 'ERROR goes with it');
  writeAppLog('x');
  await send();
  expect(sent().logs).toEqual([
    {
      source: 'singbox',
      content: `${dial('2024-05-06T09:20:00')}\nERROR goes with it`,
      startTime: new Date(NOW - 600_000).toISOString(),
      endTime: expect.any(String),
    },
    expect.objectContaining({ source: 'app', startTime: expect.any(String) }),
  ]);
  expect(contentOf('app')).toMatch(/^\[ApiRoute\] .*\n(?:\[ConnMode\] .*\n)?=== 应用日志 ===\nx/);

  await send('manual', { fullSession: true });
  expect(contentOf('singbox').split('\n')).toHaveLength(4);
  expect(sent().logs.some((entry) => 'startTime' in entry)).toBe(false);
});

test('a long day keeps its last lines and says so', async () => {
  const lines = Array.from({ length: 5_001 }, (_, at) => (at === 0 ? `${LOG_TAIL_MARKER} file=x` : `line ${at}`));
  expect(windowAppLogLines(lines.slice(1).join('\n'), 5_000).truncated).toBe(false);
  const { text, truncated } = windowAppLogLines(lines.join('\n'), 5_000);
  expect(truncated).toBe(true);
  expect(text.split('\n').slice(0, 3)).toEqual([
    '[log-window] truncated: total=5001 kept=5000 (earlier lines dropped, incl. connection-start nodeId markers)',
    lines[0],
    'line 1',
  ]);
  writeAppLog(lines.join('\n'));
  await send();
  expect(sent().logs[0]).not.toHaveProperty('startTime');
});

test('the device and its situation are described', async () => {
  writeAppLog('x');
  facts['deviceName'] = null;
  recordExitSnapshot({ exitIp: '203.0.113.9' });
  provideReportSources({ getLastProbeArgs: () => ({ nodeId: 7, protocol: 'sk6' }) });
  const feedbackTags = ['video_slow', 'other', 'video_slow'];
  await send('auto', { lastError: 'NODES:HTTP_503', userFeedbackText: ` ${'x'.repeat(600)}`, feedbackTags });
  expect(sent().systemInfo).toEqual({
    platform: 'android',
    osVersion: 'android 34',
    deviceModel: 'T1',
    appVersion: '1.0.0(1)',
    networkType: 'wifi',
    locale: 'zh-CN',
    timezone: 'Asia/Shanghai',
    vpnStatus: 'unknown',
    lastError: 'NODES:HTTP_503',
    userFeedbackText: 'x'.repeat(500),
    feedbackTags: ['video_slow'],
    exitIp: '203.0.113.9',
    exitNodeId: 7,
  });
});

test('a member report measures the tunnel first', async () => {
  writeAppLog('x');
  const probe = jest.fn(async () => ({ stale: true }));
  provideReportSources({ runContentPlaneProbe: probe, runPreflightDiagnostic: () => new Promise(() => undefined) });
  const fired: string[] = [];
  const engine = {
    getStatus: async () => 'connected',
    fireActivePoolStateSnapshot: (trigger: string) => void fired.push(trigger),
    fireFlowSnapshotForManualReport: () => void fired.push('flow'),
  };
  provideEngine(engine as unknown as TunnelEngine);
  await send('manual');
  provideEngine(null);
  expect(probe).toHaveBeenCalledWith({ nodeId: 7, protocol: 'sk6', trigger: 'manual' });
  expect(fired).toEqual(['manual_report', 'flow']);
  expect(contentOf('app')).toMatch(/"probe_completed":false,.*"timed_out":true,"delay_ms":25000/);
});

test.each<[string, () => ReturnType<typeof reply>, object]>([
  ['a server error', () => reply(503, { msg: '維護中' }), { code: 'http', status: 503, retryable: true, userMessage: '維護中' }],
  ['a refusal', () => reply(400), { code: 'http', retryable: false, userMessage: '後台未確認收件（HTTP 400）' }],
  ['a page instead of a receipt', () => reply(200, '<html>'), { code: 'invalid_receipt' }],
  ['a business error', () => reply(200, { code: 7 }), { code: 'business', userMessage: '後台拒絕保存日誌（code 7）' }],
  ['a report that was not stored', () => reply(200, { code: 0, data: { id: 1, stored: 0 } }), { code: 'invalid_receipt' }],
])('%s is no success', async (_, response, failure) => {
  writeAppLog('x');
  answer = response;
  await expect(send()).rejects.toMatchObject(failure);
});

test('a receipt tells its number, a lost connection asks for another try', async () => {
  writeAppLog('x');
  expect(await send()).toMatchObject({ id: 12, acknowledged: true, receiptMessage: '後台已確認收件（回執 #12）' });
  answer = () => {
    throw new Error('gone');
  };
  const error: unknown = await send().catch((reason: unknown) => reason);
  expect(error).toMatchObject({ code: 'network', retryable: true });
  expect(getLogReportUserMessage(error)).toBe('無法把日誌送到後台，請確認網路後重試');
});
