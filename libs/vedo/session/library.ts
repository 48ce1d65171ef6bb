/*
 * Starts the native engine library through an optional greeting, the initialisation and the
 * attaching of listeners, in that order. Callers that arrive during a start share its promise.
 */
import { boxModule } from '@/platform/native-modules';
import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { nativeAnswer } from '../native-answer';

/** Makes the native engine library ready, once a process. */
export function createLibrary(attachListeners: () => void) {
  let isReady = false;
  let starting: Promise<boolean> | null = null;

  async function start(): Promise<boolean> {
    try {
      const box = boxModule();
      if (!box?.libInitialize) throw new Error('native engine module unavailable');
      if (box.hello) await nativeAnswer(box.hello(), 'engine greeting');
      await nativeAnswer(box.libInitialize(), 'engine start');
      attachListeners();
      // Set last, so a failure in any step, the listeners included, leaves the library not ready.
      isReady = true;
    } catch (error) {
      logApp('error', '[VEdo] engine library not initialised', { error: errorMessage(error) });
    }
    return isReady;
  }

  return {
    isInitialized: (): boolean => isReady,

    /** Resolves to whether the library is ready; never rejects. */
    async initAndroidOnce(): Promise<boolean> {
      if (isReady) return true;
      // Cleared however the start ends: after a failure the next call tries again from the
      // greeting.
      starting ??= start().finally(() => {
        starting = null;
      });
      return starting;
    },
  };
}
