/*
 * Draws one row of the protocol test from a finished ProtocolRow and decides nothing about the
 * test. The fields of the row act separately: `phase` marks a running test, `canTest` frees or
 * blocks the button, and `isAvailable` only sets the colour of the title. A press just calls
 * `onTest`; progress and outcome come back as a new row through the parent.
 */
import { StyleSheet, Text, View } from 'react-native';

import { BrandColors, space, type } from '@/components/theme';
import type { ProtocolRow } from '@/utils/diagnostics/protocol-test';

import { PanelButton } from './PanelButton';
import { SiteResults } from './SiteResults';

/** One protocol with its button, and below them how its test goes or went. */
export function ProtocolLine({ row, onTest, testID }: { row: ProtocolRow; onTest: () => void; testID: string }) {
  // A null phase means that no test runs on this row. During a test the spinner takes the place of
  // the button's text, so the accessibilityLabel is what still names the button. The phase and the
  // reason are polite live regions, which a screen reader reads out without cutting off other
  // speech.
  const isRunning = row.phase !== null;
  return (
    <View style={styles.row} testID={testID}>
      <View style={styles.head}>
        <View style={styles.words}>
          <Text style={[styles.title, !row.isAvailable && styles.absent]}>{row.title}</Text>
          <Text numberOfLines={1} style={styles.description}>
            {row.description}
          </Text>
        </View>
        <PanelButton
          accessibilityLabel={`測試 ${row.label}`}
          busy={isRunning}
          disabled={!row.canTest}
          label={isRunning ? null : '測試'}
          onPress={onTest}
          quiet={!row.canTest}
          testID={`${testID}.button`}
        />
      </View>
      {isRunning && (
        <Text aria-live="polite" style={styles.phase} testID={`${testID}.phase`}>
          {row.phase}
        </Text>
      )}
      {row.reason !== null && (
        <Text aria-live="polite" style={styles.reason} testID={`${testID}.reason`}>
          {row.reason}
        </Text>
      )}
      <SiteResults sites={row.sites} testID={`${testID}.site`} />
    </View>
  );
}

const styles = StyleSheet.create({
  row: { gap: space.sm, paddingTop: 12, borderTopWidth: 1, borderTopColor: BrandColors.divider },
  head: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  words: { flex: 1, gap: 2 },
  title: { ...type.strong, color: BrandColors.textPrimary },
  absent: { color: BrandColors.textMuted },
  description: { ...type.caption, color: BrandColors.textMuted },
  phase: { ...type.label, color: BrandColors.primary },
  reason: { ...type.label, color: BrandColors.danger },
});
