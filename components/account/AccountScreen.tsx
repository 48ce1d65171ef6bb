import { type ReactNode, type Ref } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';

import { BrandColors, space } from '@/components/theme';
import { Header, Screen } from '@/components/ui';

import { FormScroll, type FormScrollHandle } from './FormScroll';

interface AccountScreenProps {
  /** Begins the identifiers of the screen's parts. */
  name: string;
  title?: string;
  /** Shows a top bar with the way back. */
  onBack?: () => void;
  scrollRef?: Ref<FormScrollHandle>;
  /** Lies over the form. */
  overlay?: ReactNode;
  children: ReactNode;
}

/** The frame of the screens before the sign-in: a form that stays above the keyboard. */
export function AccountScreen({ name, title, onBack, scrollRef, overlay, children }: AccountScreenProps) {
  // A form without a bar begins lower on tall screens. It is not centred, as messages in it would move all of it.
  const { height } = useWindowDimensions();
  const marginTop = onBack ? 0 : Math.max(space.md, (height - 600) * 0.42);
  return (
    <Screen avoidKeyboard background={[BrandColors.bgStart, BrandColors.bgEnd]}>
      {onBack && <Header backTestID={`${name}.back`} onBack={onBack} title={title} />}
      <FormScroll ref={scrollRef} testID={`${name}.screen`}>
        <View style={[styles.form, { marginTop }]}>{children}</View>
      </FormScroll>
      {overlay}
    </Screen>
  );
}

const styles = StyleSheet.create({
  form: { width: '100%', maxWidth: 440, alignSelf: 'center', gap: 18, paddingHorizontal: space.xs },
});
