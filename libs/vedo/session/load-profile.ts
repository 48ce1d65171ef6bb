/*
 * Passes a profile to the native engine as text and waits for its answer. Any failure, a missing
 * module included, is logged, noted as a failed dial and thrown on.
 */
import { boxModule } from '@/platform/native-modules';
import { markDialFailObserved } from '@/utils/backend/connect-reachability';
import type { JsonRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { getPublicNodeDisplayName } from '@/utils/nodes/public-name';
import { nativeAnswer } from '../native-answer';
import { nativeFailure } from './native-failure';

/** Loads a profile into the engine, which shows the node's name in the system's notification. */
export async function loadProfile(profile: string | JsonRecord, node: string | undefined): Promise<void> {
  // A name of blanks only is trimmed to nothing and gets the public fallback as well.
  const nodeName = node?.trim() || getPublicNodeDisplayName(null);
  try {
    const box = boxModule();
    if (!box?.setProfile) throw new Error('native setProfile unavailable');
    const text = typeof profile === 'string' ? profile : JSON.stringify(profile);
    await nativeAnswer(box.setProfile(text, nodeName), 'profile load');
  } catch (error) {
    // From here on only the converted error is used, since the raw one may quote the profile with
    // its ticket.
    const failure = nativeFailure(error);
    const { errorReason } = failure.nativeReason;
    logApp('error', '[VEdo] setProfile failed', { nodeName, errorReason, error: failure.message });
    markDialFailObserved();
    throw failure;
  }
}
