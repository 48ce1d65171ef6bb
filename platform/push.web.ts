import type { push as nativePush } from './push';

export type { PushListener } from './push';

export const push: typeof nativePush = null;
