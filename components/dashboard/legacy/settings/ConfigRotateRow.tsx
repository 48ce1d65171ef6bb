/*
 * Settings row that starts a configuration rotation and reports its progress. The flow object owns
 * the phase and the countdown; the row turns them into text and a disabled state, and passes its
 * host callbacks along on each press.
 */
import { StyleSheet } from 'react-native';

import { Spinner } from '@/components/ui';
import { useScreenFlow } from '@/hooks/useScreenFlow';
import { createConfigRotation, type RotationHost, waitText } from '@/utils/config-rotate';

import { SettingsRow } from './SettingsRow';

const ID = 'dashboard.settings.configRotate';
const TITLE = '重新生成連線配置';

interface ConfigRotateRowProps extends RotationHost {
  disabled?: boolean;
  disabledReason?: string;
}

/** Has the backend make the user's connection configuration anew. */
export function ConfigRotateRow({ disabled = false, disabledReason, ...host }: ConfigRotateRowProps) {
  const [{ phase, cooldownSeconds }, rotation] = useScreenFlow(({ clock }) => createConfigRotation(clock));
  const isRunning = phase === 'running';
  // Every case that turns the row off has its own text in `describe`.
  const isOff = disabled || isRunning || phase === 'cooldown' || !host.userId;

  // The order sets the priority: a running rotation or a cooldown is told before a missing user or
  // the caller's reason.
  function describe(): string {
    if (isRunning) return '正在更新配置...';
    if (phase === 'cooldown') return waitText(cooldownSeconds);
    if (!host.userId) return '需要登入後才能使用';
    // `||` lets an empty reason fall back to the general text as well.
    if (disabled) return disabledReason || '目前無法使用，請稍後再試';
    return '連線異常時，取得一份新的配置';
  }

  return (
    <SettingsRow
      accessibilityHint={describe()}
      accessibilityLabel={TITLE}
      description={describe()}
      disabled={isOff}
      end={isRunning && <Spinner testID={`${ID}.spinner`} />}
      icon="autorenew"
      onPress={() => void rotation.press(host)}
      style={isOff && !isRunning && styles.dimmed}
      testID={ID}
      title={TITLE}
    />
  );
}

/**
 * Left off while running, so the spinner stays at full strength.
 */
const styles = StyleSheet.create({ dimmed: { opacity: 0.5 } });
