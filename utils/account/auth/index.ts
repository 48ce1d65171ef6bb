export { auth } from './auth-service';
export type { AuthSession } from './auth-session';
export type { QuickSignInState } from './session-store';
