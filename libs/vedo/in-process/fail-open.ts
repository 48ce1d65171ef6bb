import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';

/** A step that only narrows or describes a profile must not cost the user his connection. */
export function failOpen<T>(warning: string, otherwise: T, step: () => T): T {
  try {
    return step();
  } catch (error) {
    logApp('warn', warning, { error: errorMessage(error) });
    return otherwise;
  }
}
