import type { openTcp as openNativeTcp } from './tcp';

export type { TcpSocketLike } from './tcp';

export const openTcp: typeof openNativeTcp = null;
