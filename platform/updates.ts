import * as Updates from 'expo-updates';

/** Script bundles that reach an installed app without its store. */
export const updates = {
  isEnabled: Updates.isEnabled,
  updateId: Updates.updateId,
  channel: Updates.channel,
  runtimeVersion: Updates.runtimeVersion,
  check: async (): Promise<{ isAvailable: boolean; manifest: unknown }> => {
    const { isAvailable, manifest } = await Updates.checkForUpdateAsync();
    return { isAvailable, manifest };
  },
  fetch: async (): Promise<{ isNew: boolean }> => {
    const { isNew } = await Updates.fetchUpdateAsync();
    return { isNew };
  },
};
