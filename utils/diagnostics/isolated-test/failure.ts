import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import type { IsolatedTestReason } from './types';

/** What every log line of a run says of it. */
export interface TestSubject {
  protocol: string;
  outboundTag?: string;
}

/** Ends a run at a step that is known to fail. Its message is the result's detail. */
export class StepFailure extends Error {
  constructor(
    readonly reason: IsolatedTestReason,
    detail: string,
  ) {
    super(detail);
  }
}

/** Logs the error of a step, and makes it the run's. */
export function stepFailed(
  reason: IsolatedTestReason,
  line: string,
  subject: TestSubject,
  error: unknown,
): StepFailure {
  const detail = errorMessage(error);
  logApp('warn', line, { ...subject, detail });
  return new StepFailure(reason, detail);
}
