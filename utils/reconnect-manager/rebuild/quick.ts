import { logApp } from '@/utils/logger';
import type { Run } from '../run';
import { closeForQuickReconnect, reloadKeptProfile } from './engine-steps';
import { refreshQuickProfileSessionIfNeeded } from './ticket';

/** Opens the kept profile again. The ticket comes first, so that a refusal leaves the tunnel as it was. */
export async function quickReconnect(run: Run): Promise<void> {
  const { kept, episode } = run.supervision;
  if (!kept.config) throw new Error('無可用的 lastConfig');
  logApp('info', '[ReconnectManager] 快速重連', { attempt: episode.tally.attemptCount });
  await run.finish(refreshQuickProfileSessionIfNeeded(run));
  await closeForQuickReconnect(run);
  await reloadKeptProfile(run);
}
