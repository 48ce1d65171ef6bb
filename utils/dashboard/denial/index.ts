import { stopAll } from '@/utils/common/timers';
import type { DashboardContext } from '../context';
import { runDetector } from './detector';
import { createRefusalToasts } from './refusal-toasts';

/** What happens when the service or a node turns the member away. */
export const denialStory = (context: DashboardContext) => {
  const toasts = createRefusalToasts(context);
  return {
    noteMemberConcurrentLimit: toasts.noteMemberConcurrentLimit,
    start: () => stopAll(toasts.start(), runDetector(context, toasts)),
  };
};
