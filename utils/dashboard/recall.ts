import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';

/** Fetches something that the phone has kept from earlier sign-ins or starts. The dashboard works without it. */
export function recall(name: string, work: () => Promise<unknown>): void {
  work().catch((error: unknown) => logApp('warn', '[Dashboard] recall failed', { name, error: errorMessage(error) }));
}
