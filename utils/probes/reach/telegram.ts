import { TELEGRAM_HOSTS } from '@/settings/messaging';
import { fireMarker } from '@/utils/fire-marker';
import { readExitAxis } from '@/utils/probes/native';
import type { ReachSite } from '@/utils/routing/content-reach';
import { probeInTurns } from './batch';
import { endpointFields } from './marker-fields';

const TELEGRAM_REACH_ENDPOINTS: readonly ReachSite[] = [
  { label: 'tg-tme', host: TELEGRAM_HOSTS.shortLinks, expectedBlocked: false },
  { label: 'tg-org', host: TELEGRAM_HOSTS.web, expectedBlocked: false },
  { label: 'tg-core', host: TELEGRAM_HOSTS.developers, expectedBlocked: false },
];

export async function runTelegramReachBatch(): Promise<void> {
  const exit = readExitAxis();
  await probeInTurns(TELEGRAM_REACH_ENDPOINTS, {
    name: 'telegram',
    onResult: (result) =>
      fireMarker('sprint-telegram-endpoint-outcome', {
        ...endpointFields(result, exit),
        endpoint_family: 'web_cdn_api',
      }),
  });
}
