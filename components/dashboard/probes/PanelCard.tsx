/*
 * Lays out a card whose header is one press target and whose body exists only while the card is
 * open. It keeps no state: the parent owns `isExpanded` and changes it in `onToggle`. Closing
 * unmounts the children, so whatever they hold in local state is lost.
 */
import type { ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { BrandColors, space, type } from '@/components/theme';
import { Card, Touchable } from '@/components/ui';

interface PanelCardProps {
  title: string;
  /**
   * Stands under the title and is also the header's accessibility hint, so it has to make sense
   * when spoken.
   */
  summary: string;
  /** What a screen reader offers to open or to close. */
  spokenName: string;
  isExpanded: boolean;
  onToggle: () => void;
  /** The header and the body add ".header" and ".body". */
  testID: string;
  children: ReactNode;
}

/** A card that shows one line of summary, and all the rest once it is opened. */
export function PanelCard({ title, summary, spokenName, isExpanded, onToggle, testID, children }: PanelCardProps) {
  // The spoken label joins the action and the name: with "協議測試工具" a closed card offers "展開協議測試工具",
  // an open one "收起協議測試工具".
  return (
    <Card style={styles.card} testID={testID}>
      <Touchable
        accessibilityHint={summary}
        accessibilityLabel={`${isExpanded ? '收起' : '展開'}${spokenName}`}
        accessibilityState={{ expanded: isExpanded }}
        onPress={onToggle}
        style={styles.header}
        testID={`${testID}.header`}
      >
        <View style={styles.words}>
          <Text style={styles.title}>{title}</Text>
          <Text style={styles.summary}>{summary}</Text>
        </View>
        <Text style={styles.chevron}>{isExpanded ? '∧' : '∨'}</Text>
      </Touchable>
      {isExpanded && (
        <View style={styles.body} testID={`${testID}.body`}>
          {children}
        </View>
      )}
    </Card>
  );
}

export function PanelNote({ children, testID }: { children: string; testID?: string }) {
  return (
    <Text style={styles.note} testID={testID}>
      {children}
    </Text>
  );
}

/**
 * The card's own padding is zero so that the header's press area reaches the edges; header and
 * body bring their own. The scaleY of 0.6 flattens the chevron, which is an ordinary character.
 */
const styles = StyleSheet.create({
  card: { padding: 0 },
  header: { flexDirection: 'row', alignItems: 'center', gap: space.sm, padding: space.md },
  words: { flex: 1, gap: 2 },
  title: { ...type.strong, color: BrandColors.textPrimary },
  summary: { ...type.label, color: BrandColors.textMuted },
  chevron: { ...type.label, color: BrandColors.textMuted, transform: [{ scaleY: 0.6 }], fontWeight: '700' },
  body: { gap: 12, paddingHorizontal: space.md, paddingBottom: space.md },
  note: { ...type.label, color: BrandColors.textSecondary },
});
