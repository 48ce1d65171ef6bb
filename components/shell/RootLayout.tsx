/*
 * Starts the app-wide services when the module loads, then wraps the root navigator in the
 * providers its screens depend on. Launch work that needs a mounted tree waits for an effect, and
 * it receives the function that leads a tapped notification to the dashboard.
 */
import { DefaultTheme, router, Stack, ThemeProvider } from 'expo-router';
import { StatusBar } from 'expo-status-bar';
import { Fragment, useEffect } from 'react';
import { LogBox } from 'react-native';
import { SafeAreaProvider } from 'react-native-safe-area-context';

import { AuthProvider } from '@/hooks/useAuth';
import { joinEngine } from '@/libs/vedo/join';
import { auth } from '@/utils/account/auth';
import { openDoor, shouldDisableLaunchEffect, startLaunchWork } from '@/utils/launch';

import { AppPromptProvider } from './AppPromptProvider';
import { ErrorBoundary } from './ErrorBoundary';
import { ToastProvider } from './ToastProvider';
import { VersionCheckEnabledBoundary } from './VersionCheckEnabledBoundary';

// Hides the in-app log overlay; console output is not affected. This and the three calls after it
// run once, at import, so the restoring of the session is under way before AuthProvider first
// mounts.
LogBox.ignoreAllLogs();
openDoor();
joinEngine();
auth.restoreEarly();

/**
 * Chosen once, outside the component, because a different component type between renders would
 * make React remount the whole app beneath it.
 */
const VersionBoundary = shouldDisableLaunchEffect('version-check') ? Fragment : VersionCheckEnabledBoundary;

/** Nobody else is led away: he may be half through a registration. */
function openDashboard(): void {
  // Goes back to a dashboard that is already in the stack instead of pushing another one on top.
  if (auth.getState().session) router.dismissTo('/(app)/dashboard');
}

/**
 * The nesting order matters. The version boundary lies outside the error boundary and stays
 * mounted when a screen crashes, whereas the auth, toast and prompt providers lie inside and are
 * mounted anew by a retry.
 */
export function RootLayout() {
  // The function returned by startLaunchWork serves as the effect's cleanup, so the work is
  // stopped when the layout unmounts.
  useEffect(() => startLaunchWork({ openDashboard }), []);
  return (
    <SafeAreaProvider>
      <VersionBoundary>
        <ErrorBoundary disableRemoteErrorReporting={shouldDisableLaunchEffect('error-reporting')}>
          <AuthProvider>
            <ToastProvider>
              <AppPromptProvider>
                <ThemeProvider value={DefaultTheme}>
                  <Stack screenOptions={{ headerShown: false }}>
                    <Stack.Screen name="index" />
                    <Stack.Screen name="(auth)" />
                    <Stack.Screen name="(app)" />
                  </Stack>
                  <StatusBar style="dark" />
                </ThemeProvider>
              </AppPromptProvider>
            </ToastProvider>
          </AuthProvider>
        </ErrorBoundary>
      </VersionBoundary>
    </SafeAreaProvider>
  );
}
