import { stopAll } from '@/utils/common/timers';
import type { DashboardContext } from '../../context';
import { followRows } from './follow';
import { rowLoads } from './load';
import { keepUsersApart } from './owner';

export { shownRows, shownRowsOf } from './shown';

/** The nodes of brands without member sign-in: the rows that the backend lists. */
export const rowsStory = (context: DashboardContext) => ({
  ...rowLoads(context),
  start: () => stopAll(keepUsersApart(context), followRows(context)),
});
