import { boxModule } from '@/platform/native-modules';
import { asText } from '@/utils/common/check';
import { deriveRenderNullReason, readNativeSnapshot } from '@/utils/probes/native';
import { vedo } from '@/utils/tunnel/engine';

/** Asks what the native player has shown, and tells the engine session too. */
export function createRenderOutcome() {
  /** The native player is tried once a process, so what it showed holds for later runs too. */
  let lastFirstFrame: boolean | null = null;

  /** Null when the native part has a player but could not be asked. */
  async function askPlayer(): Promise<string | null> {
    if (!boxModule()?.getLastPlayerRenderOutcomeSnapshot) return 'dependency_missing';
    const outcome = await readNativeSnapshot('getLastPlayerRenderOutcomeSnapshot');
    if (!outcome) return null;
    const hasOutcome = outcome['has_outcome'] === true;
    const rendered = typeof outcome['first_frame_rendered'] === 'boolean' ? outcome['first_frame_rendered'] : null;
    if (hasOutcome && rendered !== null) lastFirstFrame = rendered;
    return deriveRenderNullReason(hasOutcome, rendered, asText(outcome['terminal_phase']));
  }

  /** Whether the player has drawn a first frame, or null while that is unknown. */
  return async function refreshRenderOutcome(): Promise<boolean | null> {
    const nullReason = await askPlayer();
    if (nullReason !== null) vedo().recordRenderOutcome(lastFirstFrame, nullReason);
    return lastFirstFrame;
  };
}
