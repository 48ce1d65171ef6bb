import type { DashboardContext } from '../context';
import { offerAlwaysOnGuide } from './always-on-guide';
import { feedbackActions } from './feedback';
import { networkTestActions } from './network-test';

/** What a member in trouble can do from the dashboard, and what he is told before it comes to that. */
export const helpStory = (context: DashboardContext) => ({
  ...networkTestActions(context),
  ...feedbackActions(context),
  start: () => offerAlwaysOnGuide(context),
});
