import { type push as nativePush, type PushListener } from './push';

export type { PushListener } from './push';

const listeners = new Set<PushListener>();

/** Browser tests deliver notifications from here: `globalThis.veltranePush(data)`. */
Object.assign(globalThis, { veltranePush: (data: unknown) => listeners.forEach((listener) => listener(data)) });

/** No sender reaches a browser build, so it has no token and asks for no permission. */
export const push: typeof nativePush = {
  requestPermission: async () => false,
  hasPermission: async () => false,
  projectToken: () => Promise.reject(new Error('a browser has no push token')),
  onTokenRotated: () => () => undefined,
  onTapped: () => () => undefined,
  onReceived: (listener) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  },
  showInForeground: () => undefined,
};
