/*
 * Shows the days that have logs as a row of chips that scrolls sideways, one of which can be
 * chosen. The selection lives with the caller: a tap reports the date through onSelect, and the
 * chip changes once the new selected value comes back. Loading, an empty list and a filled list
 * share the same reserved room.
 */
import { ScrollView, StyleSheet, Text, View } from 'react-native';

import { BrandColors, radius, space, steadyDigits, type } from '@/components/theme';
import { Card, Touchable } from '@/components/ui';

/**
 * Used for the chips and for the room around them, so the card keeps its height when the dates
 * arrive or turn out to be none.
 */
const CHIP_HEIGHT = 58;

interface DatePickerProps {
  /** Null while they are being read. */
  dates: readonly { date: string; label: string }[] | null;
  /**
   * Compared as a plain string with each date. If nothing matches, no chip is marked.
   */
  selected: string;
  onSelect: (date: string) => void;
}

/**
 * Null and an empty list are told apart on purpose: for null the length is undefined, not 0, so an
 * empty row is drawn, and the text about missing files appears once it is known that there are
 * none.
 */
export function DatePicker({ dates, selected, onSelect }: DatePickerProps) {
  return (
    <Card style={styles.card}>
      <Text accessibilityRole="header" style={styles.heading}>
        選擇日期
      </Text>
      <View style={styles.room}>
        {dates?.length === 0 ? (
          <Text style={styles.empty}>暫無日志文件</Text>
        ) : (
          <ScrollView contentContainerStyle={styles.chips} horizontal showsHorizontalScrollIndicator={false}>
            {dates?.map(({ date, label }) => {
              // Drives the look and the radio state for screen readers alike, so the two cannot
              // disagree.
              const checked = date === selected;
              return (
                <Touchable
                  key={date}
                  accessibilityRole="radio"
                  accessibilityState={{ checked }}
                  onPress={() => onSelect(date)}
                  style={[styles.chip, checked && styles.chosen]}
                >
                  <Text style={[styles.label, checked && styles.chosenText]}>{label}</Text>
                  <Text style={[styles.date, checked && styles.chosenText]}>{date}</Text>
                </Touchable>
              );
            })}
          </ScrollView>
        )}
      </View>
    </Card>
  );
}

/**
 * The card gives up its side padding so that chips can scroll to its edges; heading and chip row
 * bring their own space.md to line up again. The chosen styles are applied after the plain ones
 * and replace just their colours.
 */
const styles = StyleSheet.create({
  card: { gap: 12, paddingHorizontal: 0 },
  heading: { ...type.strong, paddingHorizontal: space.md, color: BrandColors.textPrimary },
  room: { minHeight: CHIP_HEIGHT, justifyContent: 'center' },
  empty: { ...type.body, textAlign: 'center', color: BrandColors.textMuted },
  chips: { gap: space.sm, paddingHorizontal: space.md },
  chip: {
    minHeight: CHIP_HEIGHT,
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: 12,
    paddingVertical: space.xs,
    borderRadius: radius.md,
    backgroundColor: BrandColors.primaryLightBg,
  },
  chosen: { backgroundColor: BrandColors.primary },
  label: { ...type.strong, color: BrandColors.textPrimary },
  date: { ...type.caption, ...steadyDigits, color: BrandColors.textMuted },
  chosenText: { color: BrandColors.white },
});
