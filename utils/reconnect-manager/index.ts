import { ReconnectManager } from './manager';

export type * from './types';

export const reconnectManager = new ReconnectManager();
