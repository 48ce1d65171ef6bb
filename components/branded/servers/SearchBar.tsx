/*
 * Draws the search field above the server list. The text belongs to the caller: each keystroke
 * goes out through onChange and comes back as the text prop, and the filtering is left to the
 * caller.
 */
import { StyleSheet, Text, TextInput, View } from 'react-native';

import { column, minTouch, radius, space, theme, type } from '@/components/theme';
import { IconButton, IconImage } from '@/components/ui';

import { keloIcons } from '../assets';

/**
 * The field takes the focus as soon as it is mounted, so mount the bar when a search begins and
 * not ahead of time. The clear button sends an empty string through the same onChange and is there
 * only while there is text.
 */
export function SearchBar({ text, onChange }: { text: string; onChange: (text: string) => void }) {
  const palette = theme();
  return (
    <View style={styles.place}>
      <View style={[styles.bar, { backgroundColor: palette.card, borderColor: palette.selectedBorder }]}>
        <IconImage color={palette.textMuted} size={20} source={keloIcons['ui003-search']} />
        <TextInput
          autoCorrect={false}
          autoFocus
          onChangeText={onChange}
          placeholder="搜索节点名称 / 地区"
          placeholderTextColor={palette.textMuted}
          returnKeyType="search"
          selectionColor={palette.primary}
          style={[type.body, styles.field, { color: palette.textPrimary }]}
          value={text}
        />
        {text !== '' && (
          <IconButton accessibilityLabel="清除搜索" onPress={() => onChange('')}>
            <Text style={[type.strong, { color: palette.textMuted }]}>✕</Text>
          </IconButton>
        )}
      </View>
    </View>
  );
}

/**
 * The field's style must follow type.body in the style array, or the undefined line height would
 * not override the one set there.
 */
const styles = StyleSheet.create({
  place: { ...column, paddingHorizontal: space.md, paddingBottom: space.sm },
  bar: {
    minHeight: minTouch,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    paddingLeft: 14,
    borderWidth: 1,
    borderRadius: radius.lg,
  },
  field: {
    flex: 1,
    minHeight: minTouch,
    // A line height of its own would cut Android's text off.
    lineHeight: undefined,
    paddingVertical: 0,
    // The bar shows the focus.
    outlineStyle: 'solid',
    outlineWidth: 0,
  },
});
