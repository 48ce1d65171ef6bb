import { LinearGradient } from 'expo-linear-gradient';
import { type ReactNode, type Ref } from 'react';
import { KeyboardAvoidingView, ScrollView, type ScrollViewProps, StyleSheet, View } from 'react-native';

import { column, space, theme } from '@/components/theme';
import { DISMISS_ON_DRAG } from '@/platform/keyboard';

import { useInsets } from './insets';

type Edge = 'top' | 'right' | 'bottom' | 'left';

interface ScreenProps {
  children: ReactNode;
  /** Sides on which the screen keeps clear of the system's bars. A page with a tab bar leaves "bottom" to it. */
  edges?: readonly Edge[];
  /** Colours of the ground, from top to bottom. */
  background?: readonly [string, string];
  /** Shrinks the screen while the keyboard is up, for pages with something fixed at the bottom. */
  avoidKeyboard?: boolean;
  testID?: string;
}

const allEdges: readonly Edge[] = ['top', 'right', 'bottom', 'left'];

/** The frame of every page: ground, safe area, and its children in a column. */
export function Screen({ children, edges = allEdges, background, avoidKeyboard = false, testID }: ScreenProps) {
  const insets = useInsets();
  const palette = theme();
  const inset = (edge: Edge) => (edges.includes(edge) ? insets[edge] : 0);
  const padding = {
    paddingTop: inset('top'),
    paddingRight: inset('right'),
    paddingBottom: inset('bottom'),
    paddingLeft: inset('left'),
  };
  return (
    <View style={styles.fill} testID={testID}>
      <LinearGradient
        colors={background ?? [palette.bgStart, palette.bgEnd]}
        pointerEvents="none"
        style={StyleSheet.absoluteFill}
      />
      {/* Around the other view, as the keyboard's height includes the system's bar. */}
      <View style={[styles.fill, padding]}>
        <KeyboardAvoidingView behavior="padding" enabled={avoidKeyboard} style={styles.fill}>
          {children}
        </KeyboardAvoidingView>
      </View>
    </View>
  );
}

interface ScreenBodyProps extends ScrollViewProps {
  ref?: Ref<ScrollView>;
  /** Centres content that is shorter than the screen. */
  centred?: boolean;
}

/** The scrolling part of a page. Controls in it work while the keyboard is up; dragging hides the keyboard. */
export function ScreenBody({ centred = false, contentContainerStyle, ...rest }: ScreenBodyProps) {
  return (
    <ScrollView
      keyboardDismissMode={DISMISS_ON_DRAG}
      keyboardShouldPersistTaps="handled"
      showsVerticalScrollIndicator={false}
      {...rest}
      contentContainerStyle={[styles.content, centred && styles.centred, contentContainerStyle]}
    />
  );
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  content: { ...column, paddingHorizontal: space.md, paddingTop: space.sm, paddingBottom: space.lg },
  centred: { flexGrow: 1, justifyContent: 'center' },
});
