import { renderHook, waitFor } from '@testing-library/react-native';
import { makeJwt } from '@/tests/fixtures/jwt';
import { secrets } from '@/tests/platform/secure-store';
import { AuthProvider, getAuthHydrationSnapshot, useAuth } from './useAuth';

jest.mock('@/platform/push', () => ({ push: null }));

it('tells the screens who is signed in once the stored session is read', async () => {
  const token = makeJwt({ canAccessVless: true, isAnonymous: true });
  secrets.set('member_token', token);
  const { result } = renderHook(useAuth, { wrapper: AuthProvider });
  expect(result.current).toMatchObject({ isAuthenticated: false, isLoading: true, token: null });
  expect(getAuthHydrationSnapshot()).toEqual({ isLoading: true, hydrationMs: null });
  await waitFor(() => expect(result.current.isLoading).toBe(false), { timeout: 120_000 });
  expect(result.current).toMatchObject({ isAuthenticated: true, isAnonymous: false, token });
  expect(result.current.permissions.canAccessVless).toBe(true);
  expect(getAuthHydrationSnapshot()).toEqual({ isLoading: false, hydrationMs: expect.any(Number) });
});
