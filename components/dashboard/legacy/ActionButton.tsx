/*
 * Draws the two wide buttons of the legacy dashboard: one connects or disconnects, the other moves
 * a running tunnel to another node. Both reduce their flags to a fill name and ordinary press
 * props, then leave the drawing to WideButton, which holds the gradient, the shadow and the
 * pressed look.
 */
import { LinearGradient } from 'expo-linear-gradient';
import { StyleSheet, Text, View } from 'react-native';

import { BrandColors, radius, SharedStyles, space, type } from '@/components/theme';
import { Icon, type IconName, Spinner, Touchable, type TouchableProps } from '@/components/ui';
import type { ActionButtonProps, SwitchButtonProps } from '@/utils/dashboard/legacy/view';

/**
 * Each fill is a pair of gradient stops. Repeating one colour gives a plain surface through the
 * same gradient, and the first stop is also the background beneath it.
 */
const FILLS = {
  go: [BrandColors.primary, BrandColors.primaryDark],
  stop: [BrandColors.danger, BrandColors.danger],
  off: [BrandColors.disabledButton, BrandColors.disabledButton],
} as const;

/** Connects, or disconnects. */
export function ActionButton({ isConnected, isBusy, isDisabled, onConnect, onDisconnect }: ActionButtonProps) {
  const label = isConnected ? '中斷連線' : '連線';
  // The flag that locks the button depends on the tunnel. Connected, only isBusy does, so
  // isDisabled can't keep anyone from disconnecting. Not connected, only isDisabled does, and
  // isBusy merely swaps the caption for the spinner.
  const button = isConnected
    ? { disabled: isBusy, onPress: () => onDisconnect(), testID: 'dashboard.disconnect' }
    : { disabled: isDisabled, onPress: () => onConnect(), testID: 'dashboard.connect' };
  // Connected is tested first, so a locked disconnect button keeps the danger colour instead of
  // turning to the disabled one.
  const fill = isConnected ? 'stop' : isDisabled ? 'off' : 'go';
  return (
    <WideButton {...button} accessibilityLabel={label} accessibilityState={{ busy: isBusy }} fill={fill}>
      {isBusy ? <Spinner color={BrandColors.white} /> : <Caption icon="power-settings-new" text={label} />}
    </WideButton>
  );
}

/** Moves a running tunnel to the node that was picked meanwhile. */
export function SwitchButton({ name, isVpnBusy, isSwitchingNode, switchDebouncing, onConfirm }: SwitchButtonProps) {
  // isSwitchingNode is left out because it locks the button without a spinner: alone, it leaves
  // the caption and the warning line in place. isVpnBusy alone shows just the spinner, and
  // switchDebouncing adds its own line below that.
  const busy = isVpnBusy || switchDebouncing;
  return (
    <WideButton
      accessibilityLabel={`切換節點到 ${name}，VPN 會短暫斷線`}
      accessibilityState={{ busy }}
      disabled={busy || isSwitchingNode}
      fill="go"
      onPress={() => onConfirm()}
      testID="dashboard.switchNode.bottom"
    >
      {busy ? <Spinner color={BrandColors.white} /> : <Caption icon="swap-horiz" text="切換節點" />}
      {switchDebouncing && (
        <Text style={styles.detail} testID="dashboard.switchNode.debouncing">
          切換中...
        </Text>
      )}
      {!busy && (
        <Text numberOfLines={1} style={styles.detail}>
          會短暫斷線並重連至 {name}
        </Text>
      )}
    </WideButton>
  );
}

/**
 * The caller's props are spread first, so the two styles set here win over any passed in. The
 * gradient comes before the children, which are therefore drawn on top of it.
 */
function WideButton({ fill, children, ...button }: TouchableProps & { fill: keyof typeof FILLS }) {
  const colors = FILLS[fill];
  return (
    <Touchable
      {...button}
      pressedStyle={styles.pressed}
      style={[styles.button, { backgroundColor: colors[0] }, fill !== 'go' && styles.flat]}
    >
      <LinearGradient colors={colors} end={{ x: 1, y: 0 }} pointerEvents="none" start={{ x: 0, y: 0 }} style={styles.fill} />
      {children}
    </Touchable>
  );
}

function Caption({ icon, text }: { icon: IconName; text: string }) {
  return (
    <View style={styles.caption}>
      <Icon color={BrandColors.white} name={icon} size={20} />
      <Text style={styles.label}>{text}</Text>
    </View>
  );
}

const styles = StyleSheet.create({
  button: { ...SharedStyles.actionButton, paddingVertical: 6 },
  // The shared shadow is green.
  flat: { boxShadow: [] },
  pressed: { opacity: 0.88 },
  fill: { ...StyleSheet.absoluteFill, borderRadius: radius.lg },
  caption: { flexDirection: 'row', alignItems: 'center', gap: space.sm },
  label: { ...type.button, color: BrandColors.white },
  detail: { ...type.caption, color: BrandColors.white },
});
