import { logger } from '@/utils/logger';
import { beginStartFailureAttempt, claimStartFailureReport, classifyAndroidStartFailure, getLatestStartAttemptId } from '.';

const logged = jest.spyOn(logger, 'logApp').mockResolvedValue(true);

beforeEach(() => logged.mockClear());

const native = (errorReason: unknown) => ({ userInfo: { errorReason } });

test.each<[string, unknown, string]>([
  ['a denial, whatever else it carries', { denyReason: 'x', message: 'failed to fetch', ...native('config_empty') }, 'business'],
  ['a numeric denial code', { code: 2 }, 'business'],
  ['an error code in the data', { data: { errorCode: ' device_limit ' } }, 'business'],
  ['a used-up quota', new Error('本月免费流量已用完'), 'business'],
  ['an expired plan on two lines', '等级\n到期', 'unknown'],
  ['a refused consent', 'activate_vpn: not granted', 'permission'],
  ['a profile that does not parse', { msg: 'parse config: invalid json, dns' }, 'profile'],
  ['a time-out', new Error('socket hang-up, timed out'), 'network'],
  ['a failed name lookup', { serverMsg: 'getaddrinfo ENOTFOUND' }, 'network'],
  ['a vendor refusal', native('XIAOMI_selfstart_required '), 'native'],
  ['any native exception', native('open_native_exception'), 'native'],
  ['a tunnel device that did not open', 'failed to open the tun', 'native'],
  ['a word that only contains tun', 'fortune failed', 'unknown'],
  ['an unknown code', { errorCode: 'odd.code/here!!' }, 'unknown:code:ODD_CODE_HERE'],
  ['a silent native failure', native('vpn_service_start_timeout'), 'unknown:native_silent:vpn_service_start_timeout'],
  ['a long unknown reason', native('r'.repeat(60)), `unknown:reason:${'r'.repeat(48)}_TRUNC`],
  ['a reason without evidence', native('unknown_native_reject'), 'unknown'],
  ['nothing', undefined, 'unknown'],
])('%s', (_, error, category) => expect(classifyAndroidStartFailure(error)).toBe(category));

test('the first source that names a reason decides, even with a useless value', () => {
  expect(classifyAndroidStartFailure(native('config_empty'), { errorReason: 7 })).toBe('unknown');
  expect(classifyAndroidStartFailure(native('config_empty'), { errorReason: null })).toBe('profile');
});

test('exhausted origins mean the network unless the native part knows better', () => {
  const options = { backendFetchAllExhausted: true };
  expect(classifyAndroidStartFailure('流量不足', null, options)).toBe('network');
  expect(classifyAndroidStartFailure(native('config_empty'), null, options)).toBe('profile');
});

test('one report an attempt, and one a trigger in five minutes', () => {
  const first = beginStartFailureAttempt(1_000_000);
  const second = beginStartFailureAttempt(1_000_000);
  expect(getLatestStartAttemptId()).toBe(second);
  expect(second).not.toBe(first);

  expect(claimStartFailureReport(first, 1_000_000)).toBe(true);
  expect(claimStartFailureReport(second, 1_010_000)).toBe(false);
  expect(logged.mock.calls).toEqual([
    ['info', '[VPN592] auto_upload', { outcome: 'throttled', trigger: 'attempt', sinceLastMs: 10_000, windowMs: 300_000 }],
  ]);
  expect(claimStartFailureReport(first, 9_000_000)).toBe(false);
  expect(claimStartFailureReport('vpn413_unhealed:s', 1_010_000)).toBe(true);

  expect(claimStartFailureReport('third', 1_299_999)).toBe(false);
  expect(claimStartFailureReport('fourth', 1_300_000)).toBe(true);
  expect(claimStartFailureReport('after the clock went back', 900_000)).toBe(true);
  expect(claimStartFailureReport(' ', 900_000)).toBe(true);
});

test('only the latest claims are remembered', () => {
  for (let at = 0; at < 129; at++) claimStartFailureReport(`many:${at}`, 0);
  expect(claimStartFailureReport('many:1', 400_000)).toBe(false);
  expect(claimStartFailureReport('many:0', 400_000)).toBe(true);
});
