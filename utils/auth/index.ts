export { auth, AuthService, type AuthState } from './auth-service';
export { passwordLane, type ChangePasswordResult, type PasswordLane } from './password-lane';
