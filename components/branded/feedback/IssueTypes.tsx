/*
 * Shows the kinds of issue as a row of cards that act as one radio group. The choice lives with
 * the parent: a press reports a key through onChoose, and the highlight moves once that key comes
 * back as chosen.
 */
import { StyleSheet, Text, View } from 'react-native';

import { space, theme, type } from '@/components/theme';
import { IconImage, PressableCard } from '@/components/ui';

import { keloIcons } from '../assets';

/**
 * The key is what the parent receives and hands back, so changing one affects the callers too; the
 * label is for display.
 */
const ISSUE_TYPES = [
  { key: 'connection', icon: 'ui006-issue-connection', label: '连接问题' },
  { key: 'code', icon: 'ui006-issue-code', label: '序号问题' },
  { key: 'speed', icon: 'ui006-issue-speed', label: '速度问题' },
  { key: 'other', icon: 'ui006-issue-more', label: '其他' },
] as const;

interface IssueTypesProps {
  /**
   * A text that equals none of the keys leaves all cards unselected.
   */
  chosen: string;
  disabled: boolean;
  onChoose: (key: string) => void;
}

export function IssueTypes({ chosen, disabled, onChoose }: IssueTypesProps) {
  const palette = theme();
  return (
    <View accessibilityRole="radiogroup" style={styles.row}>
      {ISSUE_TYPES.map(({ key, icon, label }) => {
        // Drives the look and the accessibility state alike, so what is seen and what is read out
        // agree.
        const selected = key === chosen;
        return (
          <PressableCard
            accessibilityLabel={label}
            accessibilityRole="radio"
            accessibilityState={{ selected, checked: selected }}
            disabled={disabled}
            key={key}
            onPress={() => onChoose(key)}
            selected={selected}
            style={[styles.card, selected && { borderColor: palette.primary }]}
          >
            <IconImage color={selected ? palette.primary : palette.textMuted} size={26} source={keloIcons[icon]} />
            <Text style={[type.label, styles.label, { color: selected ? palette.primaryDark : palette.textSecondary }]}>
              {label}
            </Text>
          </PressableCard>
        );
      })}
    </View>
  );
}

/**
 * Equal flex gives the cards the same width, whatever the length of their labels.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', gap: space.sm },
  card: { flex: 1, alignItems: 'center', gap: 6, paddingHorizontal: 2, paddingVertical: 12 },
  label: { textAlign: 'center', fontWeight: '600' },
});
