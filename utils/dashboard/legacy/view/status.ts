import type { WarmResumePhase } from '../../inputs';
import { deriveDashboardVisibleLabel, type DashboardVisibleLabel, type LabelInputs } from '../../view/visible-label';

/** From so many milliseconds on; the first match decides. */
const CONNECTING_TEXTS = [
  [15_000, '網路較慢，正在嘗試備用路線...'],
  [8_000, '正在建立隧道...'],
  [3_000, '正在協商加密...'],
] as const;

export const getConnectingPhaseText = (elapsedMs: number): string =>
  CONNECTING_TEXTS.find(([fromMs]) => elapsedMs >= fromMs)?.[1] ?? '正在連線...';

interface LineInputs extends LabelInputs {
  isRestoring?: boolean;
}

/** What the status line says. During a warm resume it goes by `shownPhase`, which may lag behind the real one. */
export function statusLabel(inputs: LineInputs, shownPhase: WarmResumePhase): DashboardVisibleLabel {
  const { isConnected, isRestoring, warmResumePhase = 'idle' } = inputs;
  if (!isConnected || warmResumePhase === 'idle') {
    const label = deriveDashboardVisibleLabel(inputs);
    return isRestoring && label.startsWith('Connected') ? 'Detecting' : label;
  }
  if (shownPhase === 'hold') return 'Connected';
  return shownPhase === 'recovering' ? 'WarmResumeRecovering' : 'WarmResumeConfirming';
}

export type Protection = 'offline' | 'checking' | 'verifying' | 'protected' | 'exposed';

/** What the badge beside the status line says. */
export function protectionOf(inputs: LineInputs): Protection {
  const { isConnected, softValidationState, warmResumePhase = 'idle' } = inputs;
  if (inputs.isNetworkOffline) return 'offline';
  if (!isConnected) return inputs.isInitialSyncing ? 'checking' : 'exposed';
  if (inputs.isRestoring) return 'checking';
  return softValidationState === 'verifying' && warmResumePhase === 'idle' ? 'verifying' : 'protected';
}
