import { devConsole } from '@/platform/console';

/** Calls what others gave the session to call. Their failures must not disturb the engine. */
export function quietly<T>(call: (value: T) => void, value: T): void {
  try {
    call(value);
  } catch (error) {
    devConsole.warn('[VEdo] a handler failed:', error);
  }
}
