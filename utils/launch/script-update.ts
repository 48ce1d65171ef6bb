import { updates } from '@/platform/updates';
import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { emitVersionMarker } from '@/utils/telemetry/app-session';

/** Fetches newer scripts of the app; the next cold start runs them. Returns the function that drops the check. */
export function checkForScriptUpdate(): () => void {
  if (!updates.isEnabled) return () => undefined;
  let dropped = false;
  const run = async () => {
    const { isAvailable, manifest } = await updates.check();
    if (dropped) return;
    logApp('info', '[Updates] checkForUpdateAsync result', {
      isAvailable,
      manifestSize: manifest ? JSON.stringify(manifest).length : 0,
      runtimeVersion: updates.runtimeVersion ?? 'unknown',
      channel: updates.channel ?? 'default',
    });
    emitVersionMarker('updates_check');
    if (!isAvailable) return;
    const { isNew } = await updates.fetch();
    if (!dropped) logApp('info', 'OTA bundle fetched, will apply on next cold launch', { isNew });
  };
  run().catch((error: unknown) => logApp('warn', 'OTA check failed', { error: errorMessage(error) }));
  return () => void (dropped = true);
}
