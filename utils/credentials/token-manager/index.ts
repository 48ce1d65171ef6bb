import { TokenManager } from './token-manager';

export { TokenManager, type TokenLane } from './token-manager';

/** Kept on the process, so that a script bundle that is set up twice still shares one store. */
const shared = globalThis as { __tavmoTokenManager?: TokenManager };

export const tokenManager: TokenManager = (shared.__tavmoTokenManager ??= new TokenManager());
