import { devConsole } from '@/platform/console';
import { boxEvents, boxModule } from '@/platform/native-modules';
import { asRecord } from '@/utils/common/check';
import { receiveNativeFireMarker } from '@/utils/fire-marker';
import { getLatestStartAttemptId } from '@/utils/telemetry/start-failure';
import { attempt } from './attempt';
import { fireRestartMarkers } from './restart-markers';

const START_PHASE_TAG = 'android-box-start-phase-timing';

/** From here on the engine library sends its markers and log lines. */
export function initialiseEngineLibrary(): void {
  const box = boxModule();
  if (!box?.initLibrary) {
    devConsole.log('[Bootstrap] Library.initLibrary not available on this build');
    return;
  }
  void attempt(() => box.initLibrary?.());
  devConsole.log('[Bootstrap] Library.initLibrary() called (native fire-marker pipe wired)');
}

export async function reportProcessRestart(): Promise<void> {
  const box = boxModule();
  if (box?.getProcessRestartState) fireRestartMarkers(await box.getProcessRestartState());
}

/** Passes on how long the phases of an engine start took. Other events have listeners of their own. */
export function relayStartPhases(): () => void {
  const subscription = boxEvents()?.addListener('VPNLifecycle', (payload) => {
    const { event, tag, ctx } = asRecord(payload) ?? {};
    if (event !== 'fire_marker' || tag !== START_PHASE_TAG) return;
    receiveNativeFireMarker(tag, { ...asRecord(ctx), attempt: getLatestStartAttemptId() ?? 'none' });
  });
  return () => subscription?.remove();
}
