import type { Story } from '../context';
import { followRoutingMode } from './routing-mode';
import { selectTaps } from './taps';

/** The member's choice of node and routing mode. */
export const switchStory: Story<'switch'> = (context) => ({
  ...selectTaps(context),
  start: () => followRoutingMode(context),
});
