import { createContext, type ReactNode, type RefObject, use, useCallback, useEffect, useRef } from 'react';
import { type ScrollView, View } from 'react-native';

import { ScreenBody } from '@/components/ui';

const MARGIN = 16;

const RevealContext = createContext<(view: View | null) => void>(() => undefined);

interface FormScrollProps {
  ref?: RefObject<ScrollView | null>;
  testID?: string;
  children: ReactNode;
}

/** A scrolling form. What is revealed in it stays in sight while the keyboard opens. */
export function FormScroll({ ref, children, ...rest }: FormScrollProps) {
  const own = useRef<ScrollView>(null);
  const scroll = ref ?? own;
  const content = useRef<View>(null);
  const revealed = useRef<View>(null);
  const window = useRef({ top: 0, height: 0 });

  const show = useCallback(() => {
    if (!content.current) return;
    revealed.current?.measureLayout(content.current, (_x, y, _width, height) => {
      const { top, height: room } = window.current;
      const lowest = y - MARGIN;
      const highest = y + height + MARGIN - room;
      const target = Math.min(Math.max(top, highest), lowest);
      if (target !== top) scroll.current?.scrollTo({ y: Math.max(0, target) });
    });
  }, [scroll]);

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
      }}
      scrollEventThrottle={32}
      {...rest}
      ref={scroll}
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
