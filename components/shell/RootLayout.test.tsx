/*
 * Runs the real root layout in expo-router's test router, with plain texts for most screens, and
 * checks that launch steps survive each other's failures and where notification taps lead. The
 * mocked useAuth always reports a signed-in member to the layouts, while the tap handler reads the
 * auth module directly. A test therefore sets the session for taps separately.
 */
import { router, Slot } from 'expo-router';
import { act, renderRouter, screen } from 'expo-router/testing-library';
import { Text } from 'react-native';

import { type PushListener } from '@/platform/push';
import { native } from '@/tests/platform/native-modules';
import { auth } from '@/utils/account/auth';
import { setupTokenRefreshListener } from '@/utils/account/push-registration';
import { installErrorHandlers } from '@/utils/crash';
import { runAndroid16PostUpdateProbe } from '@/utils/telemetry/android-update';
import { runCarrierInfoProbeAndLog } from '@/utils/telemetry/carrier';

import { AppLayout } from './AppLayout';
import { RootLayout } from './RootLayout';

let mockTap: PushListener;
/**
 * When true, subscribing to taps also delivers one, as when a notification has started the app.
 */
let mockStartedByTap = false;
jest.mock('@/platform/push', () => ({
  push: {
    onTapped: (listener: PushListener) => {
      mockTap = listener;
      // The promise delays this tap until onTapped has returned, so it arrives after the
      // subscription is complete.
      if (mockStartedByTap) void Promise.resolve({}).then(listener);
      return jest.fn();
    },
    onReceived: () => jest.fn(),
  },
}));
jest.mock('@/platform/tcp', () => ({ openTcp: null }));
// The provider becomes a fragment that only passes its children through. React is required inside
// because a hoisted factory cannot use the file's imports.
jest.mock('@/hooks/useAuth', () => ({
  AuthProvider: jest.requireActual('react').Fragment,
  useAuth: () => ({ isAuthenticated: true, isLoading: false }),
}));
jest.mock('@/utils/telemetry/android-update', () => ({ runAndroid16PostUpdateProbe: jest.fn() }));
jest.mock('@/utils/telemetry/carrier', () => ({ runCarrierInfoProbeAndLog: jest.fn() }));
jest.mock('@/utils/crash/handlers', () => ({ installErrorHandlers: jest.fn() }));
jest.mock('@/utils/account/push-registration', () => ({ setupTokenRefreshListener: jest.fn() }));

async function startApp() {
  renderRouter({
    _layout: RootLayout,
    index: () => <Text>the start</Text>,
    '(auth)/_layout': () => <Slot />,
    '(auth)/login': () => <Text>sign in</Text>,
    '(auth)/register': () => <Text>the registration</Text>,
    '(app)/_layout': AppLayout,
    '(app)/dashboard': () => <Text>the dashboard</Text>,
    '(app)/device-management': () => <Text>the devices</Text>,
  });
  // Gives promises begun during the start, including a launching tap, the chance to settle before
  // a test looks at the screen.
  await act(() => jest.advanceTimersByTimeAsync(0));
}

it('goes on with its start whichever step throws or rejects', async () => {
  // Used directly it throws at once, and inside an async function it turns into a rejection, so
  // both ways of failing are covered.
  const broken = () => {
    throw new Error('broken');
  };
  jest.mocked(setupTokenRefreshListener).mockImplementationOnce(broken);
  jest.mocked(runCarrierInfoProbeAndLog).mockImplementationOnce(broken);
  jest.mocked(runAndroid16PostUpdateProbe).mockRejectedValueOnce(new Error('broken'));
  native.box = { initLibrary: jest.fn(broken), getProcessRestartState: jest.fn(async () => broken()) };
  await startApp();
  expect(screen.getByText('the start')).toBeVisible();
  // One call each shows that a failing step neither keeps the others from running nor is run a
  // second time.
  for (const step of [native.box.initLibrary, native.box.getProcessRestartState, installErrorHandlers]) {
    expect(step).toHaveBeenCalledTimes(1);
  }
});

it('leaves a newcomer at his registration when he taps a notification', async () => {
  await startApp();
  act(() => router.push('/(auth)/register'));
  // The auth module has no session here although useAuth says signed in, so the tap must not
  // navigate.
  act(() => mockTap({}));
  expect(screen.getByText('the registration')).toBeVisible();
});

it('leads to the one dashboard for a tapped notification, also for the tap that started the app', async () => {
  // Has to be set before the start, because the mock looks at it when the app subscribes.
  mockStartedByTap = true;
  // Only the session is replaced; the rest of the state stays real. Its presence is what allows a
  // tap to navigate.
  jest.spyOn(auth, 'getState').mockReturnValue({ ...auth.getState(), session: { token: 'a', refreshToken: 'b', isAnonymous: false } });
  await startApp();
  expect(screen.getByText('the dashboard')).toBeVisible();

  act(() => router.push('/(app)/device-management'));
  expect(screen.getByText('the devices')).toBeVisible();
  act(() => mockTap({}));
  expect(screen.getByText('the dashboard')).toBeVisible();
  // The tap returned to the dashboard already in the stack and dropped the device screen. A pushed
  // second dashboard would leave something to go back to.
  expect(router.canGoBack()).toBe(false);
});
