import { logApp } from '@/utils/logger';
import { reportLogs } from '@/utils/logs/report';
import type * as GlobalErrors from '@/platform/global-errors';
import { installErrorHandlers, recordComponentCrash } from '.';

jest.useFakeTimers();
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));
jest.mock('@/utils/logs/report', () => ({ reportLogs: jest.fn() }));

const mockPrevious = jest.fn();
const mockPlace: { raise?: GlobalErrors.GlobalErrorHandler; reject?: (reason: unknown) => void } = {};
jest.mock('@/platform/global-errors', () => ({
  runtimeErrors: {
    replaceHandler: (handler: GlobalErrors.GlobalErrorHandler) => {
      mockPlace.raise = handler;
      return mockPrevious;
    },
  },
  windowErrors: {
    onError: () => jest.fn(),
    onUnhandledRejection: (listener: (reason: unknown) => void) => {
      mockPlace.reject = listener;
      return () => void delete mockPlace.reject;
    },
    keep: () => {
      throw new Error('storage is full');
    },
  },
}));

const reports = jest.mocked(reportLogs);
const lastLog = () => jest.mocked(logApp).mock.lastCall;

function errorOf(name: string, message: string, stack?: string): Error {
  return Object.assign(new Error(message), { name, stack });
}

beforeEach(() => {
  jest.clearAllMocks();
  reports.mockRejectedValue(new Error('offline'));
  jest.spyOn(console, 'warn').mockImplementation(() => undefined);
  jest.spyOn(console, 'error').mockImplementation(() => undefined);
});

describe('an uncaught error', () => {
  const impossibleStatus = "Failed to construct 'Response': The status provided (0) is outside the range [200, 599].";

  it.each([
    ['a fatal one ends the app once it is recorded', errorOf('TypeError', 'x', 's'), true, '致命错误', 'fatal_crash:TypeError'],
    ['any other leaves the app running', errorOf('TypeError', 'x', 's'), undefined, '非致命错误', 'nonfatal:TypeError'],
    [
      'a reply that could not be built is no reason to end the app',
      errorOf('RangeError', impossibleStatus, 's'),
      true,
      '可恢复错误(已吞,不崩溃)',
      'nonfatal:RangeError',
    ],
  ])('%s', (_, error, fatal, type, vpnStatus) => {
    installErrorHandlers();
    mockPlace.raise?.(error, fatal);
    expect(lastLog()?.[2]).toMatchObject({ type, rawIsFatal: fatal ?? false, isFatal: vpnStatus.startsWith('fatal') });
    expect(reports).toHaveBeenCalledWith('auto', { vpnStatus, lastError: 's' });
    expect(mockPrevious).not.toHaveBeenCalled();
    jest.advanceTimersByTime(100);
    expect(mockPrevious.mock.calls).toEqual(vpnStatus.startsWith('fatal') ? [[error, true]] : []);
  });
});

it.each([
  ['an error without a stack', errorOf('AbortError', 'x'), { vpnStatus: 'unhandled_rejection:AbortError' }],
  ['a long text', 'x'.repeat(600), { vpnStatus: 'unhandled_rejection:unknown', lastError: 'x'.repeat(500) }],
])('reports a rejection with %s, until the listeners are released', (_, reason, report) => {
  const release = installErrorHandlers();
  mockPlace.reject?.(reason);
  expect(reports).toHaveBeenCalledWith('auto', report);
  release();
  expect(mockPlace.reject).toBeUndefined();
});

it('logs a broken component, and reports it where reports are on', () => {
  const error = errorOf('TypeError', 'no list', 's');
  recordComponentCrash(error, 'in Page', false);
  expect(lastLog()?.[2]).toMatchObject({ errorName: 'TypeError', componentStack: 'in Page' });
  expect(reports).not.toHaveBeenCalled();
  recordComponentCrash(error, 'in Page', true);
  expect(reports).toHaveBeenCalledWith('auto', { vpnStatus: 'crash:TypeError:no list', lastError: 's' });
});
