/*
 * Draws the settings row that names the current connection mode and hands a press to the caller.
 * The title comes from the shared `CONNECTION_MODE_TITLE`, while `label`, the mode in force, is a
 * prop shown in the accent colour. The title takes up the free width, which pushes the mode and
 * the chevron to the right edge.
 */
import { StyleSheet, Text } from 'react-native';

import { theme } from '@/components/theme';
import { Icon, IconTile, PressableCard } from '@/components/ui';
import { CONNECTION_MODE_TITLE } from '@/utils/routing/mode';

import { SmartIcon } from '../mode-icons';
import { useTextSize } from './useTextSize';

export function ModeRow({ label, onPress }: { label: string; onPress: () => void }) {
  const palette = theme();
  const textSize = useTextSize();
  return (
    <PressableCard accessibilityLabel={`${CONNECTION_MODE_TITLE}，当前为${label}`} onPress={onPress} style={styles.row}>
      <IconTile>
        <SmartIcon color={palette.primary} />
      </IconTile>
      <Text style={[styles.title, { color: palette.textPrimary, fontSize: textSize(15) }]}>
        {CONNECTION_MODE_TITLE}
      </Text>
      <Text style={[styles.label, { color: palette.primary, fontSize: textSize(13) }]}>{label}</Text>
      <Icon color={palette.iconDisabled} name="chevron-right" size={22} />
    </PressableCard>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: 12, paddingVertical: 12, paddingRight: 10 },
  title: { flex: 1, fontWeight: '600' },
  label: { fontWeight: '600' },
});
