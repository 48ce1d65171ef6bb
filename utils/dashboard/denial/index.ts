import type { Story } from '../context';
import { createRefusalToasts } from './refusal-toasts';

/** What happens when the service or a node turns the member away. */
export const denialStory: Story<'denial'> = (context) => createRefusalToasts(context);
