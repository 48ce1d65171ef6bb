/*
 * Listens on the browser's window for uncaught errors and unhandled rejections, and keeps texts in
 * local storage.
 */
import type { runtimeErrors as phoneErrors, windowErrors as phoneWindowErrors } from './global-errors';

export type { GlobalErrorHandler, WindowError } from './global-errors';

export const runtimeErrors: typeof phoneErrors = null;

export const windowErrors: typeof phoneWindowErrors = {
  onError: (listener) => {
    window.addEventListener('error', listener);
    return () => window.removeEventListener('error', listener);
  },
  onUnhandledRejection: (listener) => {
    // Held in a constant because removal works only with the very function that was added.
    const tell = (event: PromiseRejectionEvent) => listener(event.reason);
    window.addEventListener('unhandledrejection', tell);
    return () => window.removeEventListener('unhandledrejection', tell);
  },
  keep: (key, text) => window.localStorage.setItem(key, text),
};
