import { keyValue } from '@/platform/key-value';
import { systemClock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import { isUatBuild } from '@/utils/backend/build-flavour';
import { type AnnouncementController, createAnnouncementController } from './controller';
import { fetchCurrentAnnouncement } from './fetch';

export type { Announcement } from './reply';
export { entryVisible, showNewBadge } from './state';
export { createAnnouncementWatch } from './watch';

let controller: AnnouncementController | undefined;

/** One for the process, so that the button is there at once when the home page comes back. */
export function getController(): AnnouncementController {
  return (controller ??= createAnnouncementController({
    fetch: fetchCurrentAnnouncement,
    now: systemClock.now,
    log: logApp,
    storage: keyValue,
    env: isUatBuild() ? 'uat' : 'prod',
  }));
}
