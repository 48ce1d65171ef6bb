import { devConsole } from '@/platform/console';
import { logApp } from '@/utils/logger';
import { crashFacts, sendCrashReport } from './report';

/** Records an error that took a part of the screen tree down. */
export function recordComponentCrash(error: unknown, componentStack: string, sendReport: boolean): void {
  const facts = crashFacts(error);
  logApp('error', '应用崩溃 - 组件错误', {
    type: '组件崩溃',
    ...facts,
    componentStack,
    timestamp: new Date().toISOString(),
  });
  if (sendReport) sendCrashReport(`crash:${facts.errorName}:${facts.error}`, facts.stack);
  devConsole.error('[ERROR]', '应用崩溃:', error, componentStack);
}
