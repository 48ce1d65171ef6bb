import { isTicketDenyError } from '@/utils/backend/message';

/** The backend answered with a code other than 0, or revoked this device. */
export class ApiError extends Error {
  override readonly name = 'ApiError';

  constructor(
    readonly code: number,
    readonly msg: string | undefined,
    readonly data?: unknown,
  ) {
    super(msg || `API 错误: code ${code}`);
  }
}

/** The backend answered with a status that is no success and gave no reason for the member. */
export class HttpStatusError extends Error {
  constructor(
    readonly status: number,
    statusText: string,
  ) {
    super(`HTTP 错误: ${status} ${statusText}`);
  }
}

/** Whether the error is an answer of the backend, which therefore was reached. */
export function isAnswer(error: unknown): boolean {
  return error instanceof ApiError || error instanceof HttpStatusError || isTicketDenyError(error);
}
