import { devConsole } from '@/platform/console';
import { runtimeErrors, windowErrors, type GlobalErrorHandler, type WindowError } from '@/platform/global-errors';
import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { keepLastCrash } from './last-crash';
import { isRecoverableFetchResponseRangeError } from './recoverable';
import { crashFacts, sendCrashReport } from './report';

/** Time for the log line and the report to start before the runtime ends the app. */
const FATAL_HANDOVER_MS = 100;

function record(message: string, crash: object): void {
  keepLastCrash(crash);
  logApp('error', message, crash);
}

function onRuntimeError(error: unknown, rawIsFatal: boolean, previous: GlobalErrorHandler | null): void {
  const swallowed = isRecoverableFetchResponseRangeError(error);
  const isFatal = rawIsFatal && !swallowed;
  const facts = crashFacts(error);
  record(isFatal ? '应用崩溃 - 致命错误' : '应用错误 - 非致命错误', {
    type: isFatal ? '致命错误' : swallowed ? '可恢复错误(已吞,不崩溃)' : '非致命错误',
    ...facts,
    isFatal,
    rawIsFatal,
    swallowed,
    timestamp: new Date().toISOString(),
    platform: 'react-native',
  });
  sendCrashReport(`${isFatal ? 'fatal_crash' : 'nonfatal'}:${facts.errorName}`, facts.stack);
  if (isFatal) setTimeout(() => previous?.(error, true), FATAL_HANDOVER_MS);
  else devConsole.warn('非致命/可恢复错误已捕获，应用继续运行:', error);
}

function onWindowError({ message, filename, lineno, colno }: WindowError): void {
  record('应用崩溃 - 未捕获的错误', {
    type: '未捕获的错误',
    error: message,
    filename,
    lineno,
    colno,
    timestamp: new Date().toISOString(),
    platform: 'web',
  });
}

function onUnhandledRejection(reason: unknown): void {
  const { errorName, stack } = crashFacts(reason);
  record('应用崩溃 - 未处理的Promise拒绝', {
    type: '未处理的Promise拒绝',
    reason: errorMessage(reason),
    ...(stack && { stack }),
    timestamp: new Date().toISOString(),
    platform: 'web',
  });
  sendCrashReport(`unhandled_rejection:${errorName}`, reason instanceof Error ? stack : String(reason));
}

/**
 * Catches every error that nothing else has caught. The runtime's handler stays for the
 * life of the runtime; the returned function releases the window's listeners.
 */
export function installErrorHandlers(): () => void {
  if (runtimeErrors) {
    const previous: GlobalErrorHandler | null = runtimeErrors.replaceHandler((error, isFatal = false) =>
      onRuntimeError(error, isFatal, previous),
    );
  }
  const releases = [windowErrors?.onError(onWindowError), windowErrors?.onUnhandledRejection(onUnhandledRejection)];
  return () => releases.forEach((release) => release?.());
}
