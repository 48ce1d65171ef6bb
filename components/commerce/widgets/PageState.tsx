import { StyleSheet, Text, View } from 'react-native';

import { space, theme, type } from '@/components/theme';
import { Card, Icon, IconTile, LiveArea, MainButton, Spinner, type IconName } from '@/components/ui';

/** Stands where a page's content will be. */
export function LoadingState({ text }: { text: string }) {
  return (
    <LiveArea style={styles.state}>
      <Spinner size="large" />
      <Text style={[type.body, styles.centred, { color: theme().textSecondary }]}>{text}</Text>
    </LiveArea>
  );
}

interface StateCardProps {
  title: string;
  text?: string;
  /** A cloud when there is a retry, else an empty tray. */
  icon?: IconName;
  onRetry?: () => void;
  retryLabel?: string;
}

/** Says why a page has nothing to show: it is empty, closed, or could not be read. */
export function StateCard({ title, text, icon, onRetry, retryLabel = '重新读取' }: StateCardProps) {
  const palette = theme();
  return (
    <Card accessibilityLiveRegion="polite" style={styles.state}>
      <IconTile size={64}>
        <Icon color={palette.primary} name={icon ?? (onRetry ? 'cloud-off' : 'inbox')} size={30} />
      </IconTile>
      <View style={styles.words}>
        <Text style={[styles.title, { color: palette.textPrimary }]}>{title}</Text>
        {text !== undefined && <Text style={[type.label, styles.centred, { color: palette.textMuted }]}>{text}</Text>}
      </View>
      {onRetry && <MainButton label={retryLabel} onPress={() => onRetry()} style={styles.retry} />}
    </Card>
  );
}

const styles = StyleSheet.create({
  state: { minHeight: 220, alignItems: 'center', justifyContent: 'center', gap: space.md, paddingVertical: space.lg },
  title: { ...type.heading, fontSize: 16, textAlign: 'center' },
  words: { gap: space.xs },
  centred: { textAlign: 'center' },
  retry: { minWidth: 160 },
});
