import { contents, failing, files } from '@/tests/platform/files';
import { LOG_READ_CAP_BYTES, LOG_TAIL_MARKER, Logger, readLogTail, type LogFile } from '.';

const read = (name: string) => new TextDecoder().decode(contents.get(`documents/logs/${name}`));
const write = (name: string, text: string) => contents.set(`documents/logs/${name}`, new TextEncoder().encode(text));
const linesOf = (name: string) => read(name).trimEnd().split('\n');

const NOON = new Date(2024, 4, 6, 9, 5, 3).getTime();
const TIME = '2024/5/6 09:05:03';
const TODAY = 'app-2024-05-06.log';

let logger: Logger;
beforeEach(() => {
  jest.useFakeTimers({ now: NOON });
  for (const print of ['log', 'error'] as const) jest.spyOn(console, print).mockImplementation();
  contents.clear();
  failing.clear();
  logger = new Logger();
});

const entry = { timestamp: new Date(NOON).toISOString(), method: 'GET', url: '/a?token=x', requestTime: 5, responseTime: 7 };

test('app lines hold redacted data, cut to size', async () => {
  const long = { text: 'x'.repeat(3_000 - '{"text":""}'.length) };
  await logger.logApp('warn', 'plain');
  await logger.logApp('info', 'with data', { password: 'p', n: null });
  await logger.logApp('debug', 'null', null);
  await logger.logApp('log', 'long', long);
  await logger.logApp('error', 'wide [Toast]', long);
  expect(linesOf(TODAY).filter((line) => !line.includes('append mode'))).toEqual([
    `${TIME} | [WARN ] | plain`,
    `${TIME} | [INFO ] | with data | {"password":"[REDACTED]","n":null}`,
    `${TIME} | [DEBUG] | null | null`,
    `${TIME} | [LOG  ] | long | ${JSON.stringify(long).slice(0, 2_048)}...[truncated 2048/3000 bytes]`,
    `${TIME} | [ERROR] | wide [Toast] | ${JSON.stringify(long)}`,
  ]);
});

test('data that cannot be read does not fail the caller', async () => {
  const data = Object.defineProperty({}, 'handle', {
    enumerable: true,
    get: () => {
      throw new Error('released');
    },
  });
  await expect(logger.logApp('error', 'native failure', data)).resolves.toBe(false);
  expect(console.log).toHaveBeenCalledWith('[ERROR]', 'native failure');
});

test('API lines name the status, or the redacted error', async () => {
  await logger.logApi({ ...entry, statusCode: 200 });
  await logger.logApi({ ...entry, statusCode: 0, error: 'server=a.example' });
  const start = `${TIME} | GET | /a?token=[REDACTED] | 請求時間: 5ms | 響應時間: 7ms | `;
  expect(linesOf('api-2024-05-06.log').filter((line) => line.includes('GET'))).toEqual([
    `${start}[200]`,
    `${start}[ERROR] Error: server=[REDACTED]`,
  ]);
});

test('lines keep their order, survive failures, and belong to the day of the write', async () => {
  const beforeMidnight = Date.UTC(2024, 4, 6, 23, 59, 59);
  jest.setSystemTime(beforeMidnight);
  void logger.logApp('info', 'one');
  void logger.logApp('info', 'two');
  jest.setSystemTime(beforeMidnight + 1_000);
  await logger.flush();
  expect(contents.has(`documents/logs/${TODAY}`)).toBe(false);
  expect(linesOf('app-2024-05-07.log').map((line) => line.split(' | ')[2])).toEqual(['one', 'two', '[Logger] append mode=appended']);

  failing.add('write');
  expect(await logger.logApp('info', 'finds no room')).toBe(false);
  failing.add('open').add('readText');
  await logger.logApp('info', 'lost');
  failing.delete('readText');
  await logger.logApp('info', 'three');
  expect(linesOf('app-2024-05-07.log').slice(3).map((line) => line.split(' | ')[2])).toEqual(['three', '[Logger] append mode=rewrote']);
});

test('one day is read with both logs, without its secrets', async () => {
  write('app-2024-05-01.log', 'ip=1.2.3.4 token=t');
  expect(await logger.getLogsByDate('2024-05-01', 'admin')).toBe('=== 应用日志 ===\nip=1.2.3.4 token=[REDACTED]');
  write('api-2024-05-01.log', 'GET');
  expect(await logger.getLogsByDate('2024-05-01')).toBe('=== API 日志 ===\nGET\n\n=== 应用日志 ===\nip=[REDACTED] token=[REDACTED]');
  write('app-2024-05-02.log', '');
  expect(await logger.getLogsByDate('2024-05-02')).toBeNull();
  expect(await logger.getAppLogsByDate('2024-05-02')).toBe('');
  expect(await logger.getAppLogsByDate('2024-05-03')).toBeNull();
});

test('the 30 newest days stay after a request was logged', async () => {
  const days = Array.from({ length: 31 }, (_, at) => `2024-03-${String(at + 1).padStart(2, '0')}`);
  for (const day of days) write(`app-${day}.log`, 'x');
  await logger.logApp('info', 'x');
  expect(await logger.getAllLogFiles()).toHaveLength(32);
  await logger.logApi(entry);
  await jest.advanceTimersByTimeAsync(0);
  expect(await logger.getAllLogFiles()).toEqual(['2024-05-06', ...days.slice(2).reverse()]);
  expect(await logger.getAllAppLogFiles()).toHaveLength(30);
});

test('clearing goes on behind a file that stays, and tells of it', async () => {
  for (const day of ['01', '02', '03']) write(`app-2024-05-${day}.log`, 'x');
  const held = jest.spyOn(files, 'delete').mockRejectedValueOnce(new Error('held by another app'));
  expect(await logger.clearAllLogs()).toBe(false);
  expect([...contents.keys()]).toEqual(['documents/logs/app-2024-05-03.log']);
  held.mockRestore();
  expect(await logger.clearAllLogs()).toBe(true);
  expect(contents.size).toBe(0);
});

describe('a log of more than 12 MiB', () => {
  const MIB = 1024 * 1024;
  const line = `${'x'.repeat(MIB / 8 - 1)}\n`;
  const messagesOf = (text: string) => text.match(/(?:one|two|three)$/gm);

  test.each(['in place', 'as a whole'])('written %s is cut to what readers see of it, and loses no new line', async (way) => {
    if (way === 'as a whole') failing.add('open');
    write(TODAY, line.repeat(12 * 8));
    await Promise.all(['one', 'two', 'three'].map((message) => logger.logApp('info', message)));
    const [marker, ...lines] = linesOf(TODAY);
    const kept = lines.join('\n');
    expect(marker).toContain(`${LOG_TAIL_MARKER} file=${TODAY} bytes=`);
    expect(kept.length).toBeGreaterThan(LOG_READ_CAP_BYTES - MIB / 4);
    expect(kept.length).toBeLessThan(LOG_READ_CAP_BYTES + MIB / 4);
    expect(kept.startsWith(line)).toBe(true);
    expect(messagesOf(kept)).toEqual(['one', 'two', 'three']);
  });

  test('that cannot be cut goes on, and is not read again for each line', async () => {
    write(TODAY, line.repeat(12 * 8));
    failing.add('writeBytes');
    const tried = jest.spyOn(files, 'writeBytes');
    for (const message of ['one', 'two', 'three']) expect(await logger.logApp('info', message)).toBe(true);
    expect(messagesOf(read(TODAY))).toHaveLength(3);
    expect(tried).toHaveBeenCalledTimes(1);
  });
});

describe('reading the end of a file', () => {
  const file: LogFile = { root: 'cache', path: 'stderr.log' };
  const put = (bytes: Uint8Array) => contents.set('cache/stderr.log', bytes);

  test('a long file gives whole lines behind a marker', async () => {
    const bytes = new Uint8Array(5_000_000).fill(0x61);
    bytes.set(new TextEncoder().encode('线\nnext \u0000\n'), 5_000_000 - LOG_READ_CAP_BYTES - 1);
    bytes.set([0x0a, 0xe7, 0xba, 0x0a, 0xff, 0, 0], bytes.length - 7);
    put(bytes);
    const lines = (await readLogTail(file, 'stderr.log')).split('\n');
    expect(lines).toHaveLength(5);
    expect(lines[0]).toBe(`${LOG_TAIL_MARKER} file=stderr.log bytes=5000000 kept=${LOG_READ_CAP_BYTES}`);
    expect([lines[1], ...lines.slice(3)]).toEqual(['next \u0000', '\ufffd', '\ufffd']);
  });

  test('a file that does not open gives the marker only', async () => {
    put(new Uint8Array(20));
    failing.add('open');
    expect(await readLogTail(file, 'x', 10)).toBe(
      `${LOG_TAIL_MARKER} file=x bytes=20 kept=0 (tail read unavailable; whole-file read skipped)\n`,
    );
  });
});
