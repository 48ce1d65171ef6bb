import { boxModule, type BoxModule } from '@/platform/native-modules';
import { getVpnProbeScope, isVpnProbeScopeActive } from '@/utils/probes/scope';
import { fetchSignedUrlPool, loggableHostOf, pickFreshestSignedUrl } from '@/utils/probes/signed-urls';
import { getAppSessionId, nextPlaybackAttemptId } from '@/utils/telemetry/app-session';

/**
 * A probe of the native part that is tried after every first connect until it has run once.
 * `run` answers false when it had nothing to start the probe with.
 */
function oneShot(operation: keyof BoxModule, run: (box: BoxModule) => Promise<boolean>): () => void {
  let hasRun = false;
  return () => {
    const box = boxModule();
    if (hasRun || !box?.[operation]) return;
    run(box).then(
      (ran) => (hasRun ||= ran),
      () => undefined, // The next connect tries again.
    );
  };
}

const plainOneShot = (operation: 'runCronetProbe' | 'runUidAttributionProbe' | 'runForegroundSnapshotProbe') =>
  oneShot(operation, async (box) => {
    await box[operation]?.();
    return true;
  });

export const triggerCronetProbeOnce = plainOneShot('runCronetProbe');
export const triggerUidAttributionProbeOnce = plainOneShot('runUidAttributionProbe');
export const triggerForegroundSnapshotProbeOnce = plainOneShot('runForegroundSnapshotProbe');

export const triggerReadoutDetectorVectorOnce = oneShot('runReadoutDetectorVector', async (box) => {
  await box.runReadoutDetectorVector?.(getAppSessionId(), nextPlaybackAttemptId());
  return true;
});

export const triggerPlayerRenderProbeOnce = oneShot('runProbePlaybackEngine', async (box) => {
  const scope = getVpnProbeScope();
  const entry = pickFreshestSignedUrl(await fetchSignedUrlPool());
  // The pool may take longer than the tunnel lasts, and the player would spend its one run outside it.
  if (!entry || !isVpnProbeScopeActive(scope)) return false;
  await box.runProbePlaybackEngine?.({
    signedUrl: entry.url,
    videoId: entry.video_id,
    itag: String(entry.itag),
    hostActual: loggableHostOf(entry.url),
    sessionId: getAppSessionId(),
    playbackAttemptId: nextPlaybackAttemptId(),
  });
  return true;
});
