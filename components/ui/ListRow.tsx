import MaterialIcons from '@expo/vector-icons/MaterialIcons';
import { type ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { minTouch, space, theme, type } from '@/components/theme';

import { Touchable, type TouchableProps } from './Touchable';

interface ListRowProps extends Omit<TouchableProps, 'children'> {
  title: string;
  /** Second line. */
  detail?: ReactNode;
  /** Icon, flag or tile before the texts. */
  leading?: ReactNode;
  /** What stands at the end; a chevron when the row can be tapped and nothing is given. */
  trailing?: ReactNode;
}

/** Icon, one or two lines of text, and something at the end. It is a button when `onPress` is given. */
export function ListRow({ title, detail, leading, trailing, onPress, style, ...rest }: ListRowProps) {
  const palette = theme();
  const content = (
    <>
      {leading}
      <View style={styles.texts}>
        <Text style={[type.strong, { color: palette.textPrimary }]}>{title}</Text>
        {detail != null && <Text style={[type.label, { color: palette.textMuted }]}>{detail}</Text>}
      </View>
      {trailing ?? (onPress && <MaterialIcons color={palette.iconDisabled} name="chevron-right" size={24} />)}
    </>
  );
  if (!onPress) {
    return (
      <View style={[styles.row, style]} testID={rest.testID}>
        {content}
      </View>
    );
  }
  return (
    <Touchable {...rest} onPress={onPress} style={[styles.row, style]}>
      {content}
    </Touchable>
  );
}

const styles = StyleSheet.create({
  row: { minHeight: minTouch + 8, paddingVertical: space.sm, flexDirection: 'row', alignItems: 'center', gap: 12 },
  texts: { flex: 1, gap: 1 },
});
