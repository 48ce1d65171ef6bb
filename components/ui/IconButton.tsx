import { StyleSheet } from 'react-native';

import { minTouch, radius } from '@/components/theme';

import { Touchable, type TouchableProps } from './Touchable';

/** Holds an icon of any kind in a full-sized touch area; the label is what assistive technology reads. */
export function IconButton({ style, ...rest }: TouchableProps & { accessibilityLabel: string }) {
  return <Touchable {...rest} style={[styles.area, style]} />;
}

const styles = StyleSheet.create({
  area: {
    minWidth: minTouch,
    minHeight: minTouch,
    borderRadius: radius.pill,
    alignItems: 'center',
    justifyContent: 'center',
  },
});
