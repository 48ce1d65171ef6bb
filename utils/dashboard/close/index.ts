import { stopAll } from '@/utils/common/timers';
import { connectionManager } from '@/utils/connection-manager';
import { reconnectManager } from '@/utils/reconnect-manager';
import type { Story } from '../context';
import { closeActions } from './close';
import { takeDownDeadTunnel } from './fail-open';
import { logoutActions } from './logout';

/** Every way in which the dashboard ends a tunnel. */
export const closeStory: Story<'close'> = (context) => ({
  ...closeActions(context),
  ...logoutActions(context),
  start: () =>
    stopAll(takeDownDeadTunnel(context), () => {
      reconnectManager.stop();
      connectionManager.cleanup();
    }),
});
