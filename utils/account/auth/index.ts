export { auth } from './auth-service';
export type { AuthSession } from './session';
export type { QuickSignInState } from './session-store';
