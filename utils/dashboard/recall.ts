import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';

/** Fetches something that the phone has kept for a new screen. The screen works without it. */
export function recall(name: string, work: () => Promise<unknown>): void {
  work().catch((error: unknown) => logApp('warn', '[Dashboard] recall failed', { name, error: errorMessage(error) }));
}
