import { StyleSheet, Text, View } from 'react-native';

import { space, theme, type } from '@/components/theme';
import { MainButton, Spinner } from '@/components/ui';

/** Stands in the place of a list that has nothing to show; without a text the list is still on its way. */
export function ListNotice({ text, onRetry }: { text?: string; onRetry?: () => void }) {
  return (
    <View style={styles.notice}>
      {text === undefined ? (
        <Spinner size="large" />
      ) : (
        <Text accessibilityLiveRegion="polite" style={[type.body, styles.text, { color: theme().textSecondary }]}>
          {text}
        </Text>
      )}
      {onRetry && <MainButton label="重试" onPress={() => onRetry()} style={styles.button} tone="plain" />}
    </View>
  );
}

const styles = StyleSheet.create({
  notice: { alignItems: 'center', gap: space.md, paddingVertical: space.xl },
  text: { textAlign: 'center' },
  button: { minWidth: 140 },
});
