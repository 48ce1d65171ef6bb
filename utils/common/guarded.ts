import { devConsole } from '@/platform/console';

/** Calls what a service's owner gave it to call. A failure there must not leave the service half way through a step. */
export function guarded<T, F = undefined>(call: () => T, fallback?: F): T | F {
  try {
    return call();
  } catch (error) {
    devConsole.warn('a callback failed:', error);
    return fallback as F;
  }
}
