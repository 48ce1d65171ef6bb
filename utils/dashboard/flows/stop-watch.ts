import { getLastTerminalCloseSeq } from '@/utils/tunnel/tunnel-op';
import type { DashboardHeld } from '../held';

/**
 * Take it before the first wait of anything that opens a tunnel, and ask it after every wait:
 * false means that the member stopped meanwhile, or that his session or his traffic ended.
 */
export function watchForStop(held: DashboardHeld): () => boolean {
  const generation = held.sessionGeneration;
  const closes = getLastTerminalCloseSeq();
  return () => held.sessionGeneration === generation && getLastTerminalCloseSeq() === closes;
}
