/*
 * Shows the connected devices when the limit is reached, with a button on each row that passes
 * that device's id to `onKick`. Nothing is removed or closed here: the list and the visibility
 * come in as props, so a kick shows only once the owner passes new ones. The head stays above the
 * scrolling list and the cancel button below it.
 */
import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, Text, View } from 'react-native';

import { BrandColors, radius, SharedStyles, space, type } from '@/components/theme';
import { MainButton, TextButton } from '@/components/ui';
import { formatRelativeTime, getPlatformIcon, type KickDeviceModalProps } from '@/utils/dashboard/legacy/view';

import { Dialog, DialogHead } from './Dialog';

const TITLE = '裝置數已達上限';

/** Lets the user free the place of another device. Only its owner closes it. */
export function KickDeviceModal(props: KickDeviceModalProps & { toast?: ReactNode }) {
  // Neither `onBack` nor `onPressOutside` goes to the dialog, so a back request or a tap beside
  // the card is ignored and cancel is the one control that calls `onClose`.
  const { visible, maxDevices, activeDevices, onKick, onClose, toast } = props;
  return (
    <Dialog
      accessibilityRole="alert"
      footer={<MainButton label="取消" onPress={onClose} tone="plain" />}
      label={TITLE}
      toast={toast}
      visible={visible}
    >
      <DialogHead glyph="🔒" line={`最多可連線 ${maxDevices} 台裝置`} title={TITLE} />
      <ScrollView contentContainerStyle={styles.list} style={styles.scroll}>
        {activeDevices.length === 0 && <Text style={styles.none}>暫無連線裝置</Text>}
        {activeDevices.map(({ deviceId, platform, connectedAt }) => {
          // The last four characters tell apart devices of one platform: 'ios' with id 'abcd1234'
          // reads 'ios ···1234', and a shorter id appears whole. It also serves as the hint of the
          // kick button, whose label is the same on every row.
          const name = `${platform} ···${deviceId.slice(-4)}`;
          return (
            <View key={deviceId} style={styles.row}>
              <Text aria-hidden style={type.title}>
                {getPlatformIcon(platform)}
              </Text>
              <View accessible style={styles.words}>
                <Text style={SharedStyles.value}>{name}</Text>
                <Text style={SharedStyles.label}>{formatRelativeTime(connectedAt)}</Text>
              </View>
              <TextButton
                accessibilityHint={name}
                color={BrandColors.white}
                label="踢掉"
                onPress={() => onKick(deviceId)}
                pressedStyle={styles.pressed}
                style={styles.kick}
              />
            </View>
          );
        })}
      </ScrollView>
    </Dialog>
  );
}

/**
 * `flexGrow: 0` keeps the list as tall as its rows, so a short list does not stretch the card.
 */
const styles = StyleSheet.create({
  scroll: { flexGrow: 0, marginTop: space.md },
  list: { gap: space.sm, paddingHorizontal: space.md, paddingBottom: space.md },
  none: { ...type.body, paddingVertical: space.md, textAlign: 'center', color: BrandColors.textMuted },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 10,
    padding: 10,
    borderRadius: radius.lg,
    backgroundColor: BrandColors.overlayLight,
  },
  words: { flex: 1 },
  kick: { minHeight: 44, paddingHorizontal: space.md, borderRadius: radius.md, backgroundColor: BrandColors.danger },
  pressed: { backgroundColor: BrandColors.dangerDark },
});
