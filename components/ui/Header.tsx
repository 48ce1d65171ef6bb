import { type ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { column, minTouch, space, theme, type } from '@/components/theme';

import { Icon } from './Icon';
import { IconButton } from './IconButton';

interface HeaderProps {
  title?: string;
  onBack?: () => void;
  backLabel?: string;
  /** Replaces the chevron. */
  backIcon?: ReactNode;
  backDisabled?: boolean;
  backTestID?: string;
  /** One button at the end. */
  right?: ReactNode;
}

/** Page name in the middle, the way back at its left. Lies below the status bar, inside a `Screen`. */
export function Header({ title, onBack, backLabel = '返回', backIcon, backDisabled, backTestID, right }: HeaderProps) {
  const palette = theme();
  return (
    <View style={styles.bar}>
      <View style={styles.side}>
        {onBack && (
          <IconButton accessibilityLabel={backLabel} disabled={backDisabled} hitSlop={10} onPress={onBack} testID={backTestID}>
            {backIcon ?? <Icon color={palette.textPrimary} name="arrow-back-ios-new" size={21} />}
          </IconButton>
        )}
      </View>
      {title !== undefined && (
        <Text accessibilityRole="header" numberOfLines={1} style={[styles.title, { color: palette.textPrimary }]}>
          {title}
        </Text>
      )}
      <View style={styles.side}>{right}</View>
    </View>
  );
}

const styles = StyleSheet.create({
  bar: {
    ...column,
    minHeight: minTouch + 4,
    paddingHorizontal: space.sm,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
  },
  side: { width: minTouch, minHeight: minTouch, justifyContent: 'center' },
  title: { ...type.heading, flex: 1, textAlign: 'center' },
});
