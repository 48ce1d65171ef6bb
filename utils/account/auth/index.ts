export { auth } from './auth-service';
export { quickSignIn, type ChangePasswordResult, type QuickSignIn } from './quick-sign-in';
export type { AuthSession } from './session';
export type { AuthState } from './session-store';
