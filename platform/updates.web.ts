import type { updates as nativeUpdates } from './updates';

/** A page is as new as its last load. */
export const updates: typeof nativeUpdates = {
  isEnabled: false,
  updateId: null,
  channel: null,
  runtimeVersion: null,
  check: async () => ({ isAvailable: false, manifest: undefined }),
  fetch: async () => ({ isNew: false }),
};
