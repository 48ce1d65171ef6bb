import { GOOGLE_CONNECTIVITY_CHECK_URL } from '@/settings/google-reach';
import type { Stage } from './stage';

/** The page that answers with nothing to whoever reaches it. */
export function playConnectivityCheck({ play }: Stage): void {
  play(GOOGLE_CONNECTIVITY_CHECK_URL, () => ({ status: 204, body: '' }));
}
