import { stopAll } from '@/utils/common/timers';
import { provideReportSources } from '@/utils/logs/report';
import { reportInstallOnce, shortDeviceId } from '@/utils/account/install-report';
import type { DashboardContext } from '../context';
import { recall } from '../recall';
import { createLabelTrail } from './label-trail';
import { pageActions } from './pages';
import { fireManualReportUiSnapshot, registerManualReportUiSnapshotCallback } from './report-snapshot';
import { uiSnapshots } from './ui-snapshot';

/** Where the member is inside the dashboard, and what the support learns of what he saw. */
export const viewStory = (context: DashboardContext) => {
  const { store, held, events } = context;
  const trail = createLabelTrail(context);
  const { emitUiStateSnapshot, emitManualReportSnapshot } = uiSnapshots(context, trail.labelTransitions);

  async function recallDeviceId(): Promise<void> {
    const deviceId = await shortDeviceId();
    if (held.isLive) store.set({ deviceId });
  }

  /** The next screen begins at home, and shows nothing that was true only for the last one. */
  function leavePages(): void {
    const { overlay } = store.get();
    store.set({
      page: 'home',
      // The member has yet to hear of a lost connection.
      overlay: overlay === 'connError' ? overlay : null,
      memberPendingUi: null,
      networkTestItems: [],
      logoutConfirmVisible: false,
    });
  }

  return {
    ...pageActions(context),
    emitUiStateSnapshot,
    start() {
      provideReportSources({ fireManualReportUiSnapshot });
      recall('deviceId', recallDeviceId);
      recall('install', reportInstallOnce);
      return stopAll(
        trail.start(),
        registerManualReportUiSnapshotCallback(emitManualReportSnapshot),
        events.on('shown', () => emitUiStateSnapshot('mount', 'dashboard_mount_useeffect')),
        events.on('hidden', leavePages),
      );
    },
  };
};
