import { StyleSheet, Text } from 'react-native';

import { BrandColors, type } from '@/components/theme';

/** The rule of a field, in a quiet line below it that stands out once the rule is broken. */
export function RuleHint({ text, isBroken = false, testID }: { text: string; isBroken?: boolean; testID?: string }) {
  return (
    <Text
      accessibilityLiveRegion={isBroken ? 'polite' : 'none'}
      style={[styles.hint, isBroken && styles.broken]}
      testID={testID}
      textBreakStrategy="balanced"
    >
      {text}
    </Text>
  );
}

const styles = StyleSheet.create({
  hint: { ...type.caption, color: BrandColors.textMuted },
  broken: { fontWeight: '700', color: BrandColors.danger },
});
