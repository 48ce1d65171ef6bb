export { auth } from './auth-service';
export type { AuthSession } from './session';
export type { AuthState, QuickSignInState } from './session-store';
