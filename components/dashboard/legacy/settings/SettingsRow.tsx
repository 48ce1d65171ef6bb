import type { ReactNode } from 'react';
import { StyleSheet, Text, View, type ViewProps } from 'react-native';

import { SharedStyles, space, theme } from '@/components/theme';
import { Icon, type IconName, Touchable } from '@/components/ui';

interface SettingsRowProps extends Pick<ViewProps, 'style' | 'accessibilityLabel' | 'accessibilityHint'> {
  icon: IconName;
  title: string;
  description?: string;
  isDanger?: boolean;
  /** A control or a sign at the end. */
  end?: ReactNode;
  /** The description adds ".description". */
  testID: string;
  onPress?: () => void;
  disabled?: boolean;
}

/** With `onPress` the whole row is a button. */
export function SettingsRow({ icon, title, description, isDanger, end, testID, style, ...button }: SettingsRowProps) {
  const palette = theme();
  const Frame = button.onPress ? Touchable : View;
  return (
    <Frame {...button} style={[styles.row, style]} testID={testID}>
      <View style={[styles.tile, { backgroundColor: isDanger ? palette.exposedBadgeBg : palette.protectedBadgeBg }]}>
        <Icon color={isDanger ? palette.danger : palette.primary} name={icon} size={20} />
      </View>
      <View style={styles.words}>
        <Text style={[SharedStyles.value, isDanger && { color: palette.danger }]}>{title}</Text>
        {description !== undefined && (
          <Text style={SharedStyles.label} testID={`${testID}.description`}>
            {description}
          </Text>
        )}
      </View>
      {end}
    </Frame>
  );
}

const styles = StyleSheet.create({
  row: { minHeight: 58, flexDirection: 'row', alignItems: 'center', gap: 12, padding: space.xs },
  tile: { width: 38, height: 38, alignItems: 'center', justifyContent: 'center', borderRadius: 19 },
  words: { flex: 1 },
});
