import {
  createContext,
  type ReactNode,
  type Ref,
  type RefObject,
  use,
  useCallback,
  useEffect,
  useImperativeHandle,
  useRef,
  useState,
} from 'react';
import { type ScrollView, StyleSheet, type TextInput, View } from 'react-native';

import { BrandColors } from '@/components/theme';
import { ScreenBody } from '@/components/ui';

const MARGIN = 16;
const LABEL_HEIGHT = 26;

const RevealContext = createContext<(view: View | null) => void>(() => undefined);

export interface FormScrollHandle {
  /** Stops short of the end where the field that is being typed in would leave the screen. */
  scrollToEnd(field: TextInput | null): void;
}

interface FormScrollProps {
  ref?: Ref<FormScrollHandle>;
  testID?: string;
  children: ReactNode;
}

/** A scrolling form. What is revealed in it stays in sight while the keyboard opens. */
export function FormScroll({ ref, children, ...rest }: FormScrollProps) {
  const scroll = useRef<ScrollView>(null);
  const content = useRef<View>(null);
  const revealed = useRef<View>(null);
  const window = useRef({ top: 0, height: 0 });
  const [isScrolled, setScrolled] = useState(false);

  useImperativeHandle(ref, () => ({
    scrollToEnd(field) {
      if (!field?.isFocused() || !content.current) return scroll.current?.scrollToEnd();
      field.measureLayout(content.current, (_x, y) => scroll.current?.scrollTo({ y: y - LABEL_HEIGHT }));
    },
  }));

  const show = useCallback(() => {
    if (!content.current) return;
    revealed.current?.measureLayout(content.current, (_x, y, _width, height) => {
      const { top, height: room } = window.current;
      const lowest = y - MARGIN;
      const highest = y + height + MARGIN - room;
      const target = Math.min(Math.max(top, highest), lowest);
      if (target !== top) scroll.current?.scrollTo({ y: Math.max(0, target) });
    });
  }, []);

  const reveal = useCallback(
    (view: View | null) => {
      revealed.current = view;
      show();
    },
    [show],
  );

  return (
    <ScreenBody
      onLayout={({ nativeEvent }) => {
        window.current.height = nativeEvent.layout.height;
        show();
      }}
      onScroll={({ nativeEvent }) => {
        window.current.top = nativeEvent.contentOffset.y;
        setScrolled(nativeEvent.contentOffset.y > 0);
      }}
      scrollEventThrottle={32}
      {...rest}
      ref={scroll}
      style={[styles.edge, isScrolled && styles.scrolled]}
    >
      <View ref={content}>
        <RevealContext value={reveal}>{children}</RevealContext>
      </View>
    </ScreenBody>
  );
}

/** For a view that must not be missed: it is brought into sight when it appears and when `reason` changes. */
export function useReveal(reason: unknown): RefObject<View | null> {
  const view = useRef<View>(null);
  const reveal = use(RevealContext);
  useEffect(() => {
    reveal(view.current);
    return () => reveal(null);
  }, [reason, reveal]);
  return view;
}

const styles = StyleSheet.create({
  edge: { borderTopWidth: 1, borderTopColor: 'transparent' },
  // Without a line, what has scrolled away looks cut off.
  scrolled: { borderTopColor: BrandColors.radioInactive },
});
