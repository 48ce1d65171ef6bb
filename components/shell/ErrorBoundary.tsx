/*
 * Catches errors thrown while the tree below is rendered, has them recorded and draws a page with
 * a retry button instead. The first static method flips the flag that render reads,
 * componentDidCatch does the recording, and the button flips the flag back.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { BrandColors, minTouch, radius, space, type } from '@/components/theme';
import { Icon, Touchable } from '@/components/ui';
import { recordComponentCrash } from '@/utils/crash';

interface ErrorBoundaryProps {
  /**
   * Only changes the last argument of the recording call. The crash is handed over in either case.
   */
  disableRemoteErrorReporting: boolean;
  children: ReactNode;
}

/** Keeps a screen that cannot be drawn from ending the app. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { hasError: boolean }> {
  override state = { hasError: false };

  /**
   * React calls this while rendering, so it has to stay free of side effects. Errors from event
   * handlers and asynchronous work do not arrive here, since React boundaries cover only
   * rendering, lifecycle methods and effects.
   */
  static getDerivedStateFromError() {
    return { hasError: true };
  }

  /**
   * Runs after the error page is committed, where side effects are allowed. Anything can be thrown
   * in JavaScript, so the error is unknown, and a missing component stack becomes an empty string.
   * A disable flag of false is passed on as true.
   */
  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    recordComponentCrash(error, componentStack ?? '', !this.props.disableRemoteErrorReporting);
  }

  override render() {
    // The failed children are unmounted while the error page shows. A retry therefore mounts them
    // with fresh state, and if they throw again the flag is set again and this page returns.
    if (!this.state.hasError) return this.props.children;
    return (
      <View style={styles.screen}>
        <View style={styles.badge}>
          <Icon color={BrandColors.danger} name="error-outline" size={40} />
        </View>
        <Text accessibilityRole="header" style={styles.title}>
          應用發生錯誤
        </Text>
        <Text style={styles.text}>請重新啟動應用。如果問題持續，請聯繫技術支持。</Text>
        <Touchable onPress={() => this.setState({ hasError: false })} style={styles.button}>
          <Text style={styles.label}>重試</Text>
        </Touchable>
      </View>
    );
  }
}

const styles = StyleSheet.create({
  // The navigator that paints the ground went down with the screen, and a phone's own is dark at night.
  screen: {
    flex: 1,
    alignItems: 'center',
    justifyContent: 'center',
    gap: 12,
    padding: space.xl,
    backgroundColor: BrandColors.bgEnd,
  },
  badge: { marginBottom: space.sm, padding: 20, borderRadius: radius.pill, backgroundColor: BrandColors.dangerOverlay },
  title: { ...type.title, color: BrandColors.textPrimary },
  text: { ...type.body, maxWidth: 250, textAlign: 'center', color: BrandColors.textSecondary },
  button: {
    minWidth: 160,
    minHeight: minTouch,
    marginTop: space.md,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: radius.md,
    backgroundColor: '#1f6fd6',
  },
  label: { ...type.button, color: BrandColors.white },
});
