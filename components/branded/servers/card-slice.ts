import { StyleSheet } from 'react-native';

import { radius, space, theme } from '@/components/theme';

/** A country's card is drawn in slices, one a list entry, so that a long list only holds what is on the screen. */
export function cardSlice({ first, last, selected }: { first: boolean; last: boolean; selected: boolean }) {
  const { card, cardBorder, selectedBorder } = theme();
  return [
    styles.slice,
    first && styles.first,
    last && styles.last,
    { backgroundColor: card, borderColor: selected ? selectedBorder : cardBorder },
  ];
}

const styles = StyleSheet.create({
  slice: { overflow: 'hidden', borderLeftWidth: 1, borderRightWidth: 1 },
  first: { borderTopWidth: 1, borderTopLeftRadius: radius.lg, borderTopRightRadius: radius.lg },
  last: {
    borderBottomWidth: 1,
    borderBottomLeftRadius: radius.lg,
    borderBottomRightRadius: radius.lg,
    marginBottom: space.sm + 2,
  },
});
