/*
 * Catches an error thrown while the children are drawn and shows a retry view in their place.
 * React first calls getDerivedStateFromError, which puts the error in the state, then
 * componentDidCatch, which writes it to the log. The state goes back to calm when the retry button
 * is pressed or when resetKeys changes, and the children are then drawn afresh. If they throw
 * again, the same path brings the retry view back.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { space, theme, type } from '@/components/theme';
import { MainButton } from '@/components/ui';
import { logApp } from '@/utils/logger';

interface Props {
  children?: ReactNode;
  /** Names the screen in the log. */
  label?: string;
  /** A change of this list shows the children again. */
  resetKeys?: readonly unknown[];
  minHeight?: number;
}

interface State {
  hasError: boolean;
  error: unknown;
}

/**
 * Serves both as the first state and as the value that reset() writes, so a reset also drops the
 * stored error.
 */
const calm: State = { hasError: false, error: undefined };

/** Puts a small retry view in the place of a page that fails to draw, so that the rest of the screen stays. */
export default class KeloScreenBoundary extends Component<Props, State> {
  override state = calm;

  static getDerivedStateFromError(error: unknown): State {
    return { hasError: true, error };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo): void {
    // Anything can be thrown in JavaScript, so a value that is no Error is described by its type:
    // throw 'x' logs the name "string" and the message "x".
    const { name, message } = error instanceof Error ? error : { name: typeof error, message: String(error) };
    logApp('error', 'veltrane screen render crash', {
      screen: this.props.label ?? 'unknown',
      error: message,
      errorName: name,
      componentStack: info.componentStack?.slice(0, 500),
    });
  }

  override componentDidUpdate(previous: Props): void {
    // The update that follows reset() has the same props before and after, so children that keep
    // failing cannot start an endless loop here.
    if (this.state.hasError && !sameKeys(previous.resetKeys, this.props.resetKeys)) this.reset();
  }

  /**
   * An arrow function keeps its "this" when it is handed to the button as onPress.
   */
  private readonly reset = () => this.setState(calm);

  override render(): ReactNode {
    if (!this.state.hasError) return this.props.children;
    const palette = theme();
    return (
      <View style={[styles.view, { minHeight: this.props.minHeight ?? 220 }]}>
        <Text style={[type.heading, styles.text, { color: palette.textPrimary }]}>此页面载入时遇到问题</Text>
        <Text style={[type.body, styles.text, { color: palette.textSecondary }]}>
          请点击重试；若持续无法显示，请稍后再试。
        </Text>
        <MainButton label="重试" onPress={this.reset} style={styles.button} />
      </View>
    );
  }
}

/** A missing list is not an empty one. */
function sameKeys(before: Props['resetKeys'], after: Props['resetKeys']): boolean {
  if (before === after) return true;
  if (!before || !after || before.length !== after.length) return false;
  // Order counts, and objects are compared by identity: a list holding an object made anew at each
  // draw differs each time. Object.is lets NaN equal itself.
  return before.every((key, i) => Object.is(key, after[i]));
}

const styles = StyleSheet.create({
  view: { alignItems: 'center', justifyContent: 'center', padding: space.lg, gap: space.sm },
  text: { textAlign: 'center' },
  button: { marginTop: space.sm, minWidth: 160 },
});
