import { stopAll } from '@/utils/common/timers';
import type { Story } from '../context';
import { runDetector } from './detector';
import { createRefusalToasts } from './refusal-toasts';

/** What happens when the service or a node turns the member away. */
export const denialStory: Story<'denial'> = (context) => {
  const toasts = createRefusalToasts(context);
  return {
    noteMemberConcurrentLimit: toasts.noteMemberConcurrentLimit,
    start: () => stopAll(toasts.start(), runDetector(context, toasts)),
  };
};
