/*
 * Fits the row-based dashboard to the common Lane shape: connecting and loading go through the
 * context's actions, and the view and base config come from this folder's modules.
 */
import { closeAllTimerWindows } from '@/utils/tunnel/timer-window';
import type { DashboardContext } from '../context';
import type { Lane } from '../lane';
import { rowConfig } from './base-config';
import { rowsView } from './view/branded';

export const legacyLane = (context: DashboardContext): Lane => ({
  name: 'legacy',
  connect: () => context.actions.legacy.handleStartRow(),
  loadNodes: () => context.actions.rows.loadRows(),
  view: rowsView,
  buildBaseConfig: () => rowConfig(context),
  // The phone may sleep once the backend has heard of the close.
  start: () =>
    context.events.on('rebuildEnded', ({ road }) => {
      // A close that leaves the store still connected keeps its windows.
      if (road === 'close' && !context.store.get().isVpnConnected) closeAllTimerWindows('closed');
    }),
});
