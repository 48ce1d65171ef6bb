/*
 * Lists the payment methods of a product as a group of radio rows, in the order they are given.
 * The choice lives with the owner: a press reports the method through onSelect, and the mark moves
 * once selected comes back changed.
 */
import { StyleSheet, Text, View } from 'react-native';

import { radius, space, theme, type } from '@/components/theme';
import { Card, Icon, Touchable } from '@/components/ui';
import { payMethodLabel } from '@/utils/commerce/catalog';

const TITLE = '选择支付方式';
/**
 * Keyed by the method codes that arrive in methods. The lookup is exact, so a code in another
 * spelling gets the general mark.
 */
const MARKS = new Map([
  ['ALIPAYH5', { glyph: '支', ground: '#0f68e0' }],
  ['WECHAT', { glyph: '微', ground: '#0a8539' }],
]);
/**
 * Stands in for a method without an entry above, so an unexpected code still gives a usable row.
 * For example, 'CARD' gets the glyph 付 on grey.
 */
const OTHER_MARK = { glyph: '付', ground: '#5b6c80' };

interface MethodCardProps {
  methods: readonly string[];
  /**
   * Null while nothing is chosen; no row is then marked, since null equals none of the method
   * strings.
   */
  selected: string | null;
  disabled: boolean;
  onSelect: (method: string) => void;
}

/**
 * Expects distinct methods, because each one is the key of its row. An empty list leaves just the
 * title.
 */
export function MethodCard({ methods, selected, disabled, onSelect }: MethodCardProps) {
  const palette = theme();
  return (
    <Card accessibilityLabel={TITLE} accessibilityRole="radiogroup" style={styles.card}>
      <Text style={[type.strong, { color: palette.textPrimary }]}>{TITLE}</Text>
      {methods.map((method) => {
        const { glyph, ground } = MARKS.get(method) ?? OTHER_MARK;
        // Feeds the border, the icon and the accessibility state alike, so what is seen and what
        // is read aloud cannot drift apart.
        const isSelected = method === selected;
        return (
          <Touchable
            accessibilityLabel={payMethodLabel(method)}
            accessibilityRole="radio"
            accessibilityState={{ selected: isSelected, checked: isSelected, disabled }}
            key={method}
            onPress={() => onSelect(method)}
            style={[
              styles.row,
              { borderColor: palette.divider },
              isSelected && { borderColor: palette.selectedBorder, backgroundColor: palette.primaryLightBg },
              disabled && styles.dimmed,
            ]}
          >
            <View aria-hidden style={[styles.mark, { backgroundColor: ground }]}>
              <Text allowFontScaling={false} style={[type.button, { color: palette.white }]}>
                {glyph}
              </Text>
            </View>
            <Text style={[styles.label, { color: palette.textPrimary }]}>{payMethodLabel(method)}</Text>
            <Icon
              color={isSelected ? palette.primary : palette.radioInactive}
              name={isSelected ? 'radio-button-checked' : 'radio-button-unchecked'}
              size={22}
            />
          </Touchable>
        );
      })}
    </Card>
  );
}

const styles = StyleSheet.create({
  card: { gap: space.sm, paddingTop: 14 },
  row: {
    minHeight: 52,
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    paddingHorizontal: 12,
    borderRadius: radius.md,
    borderWidth: 1,
  },
  mark: { width: 30, height: 30, borderRadius: radius.sm, alignItems: 'center', justifyContent: 'center' },
  label: { ...type.strong, flex: 1 },
  dimmed: { opacity: 0.6 },
});
