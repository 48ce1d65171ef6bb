import { memo } from 'react';
import { StyleSheet } from 'react-native';

import { minTouch, shadows, theme } from '@/components/theme';
import { MainButton } from '@/components/ui';

import { InputCodeIcon } from '../icons';

/** Lower and flatter than other main buttons: the page has a greater one. */
export const RedeemButton = memo(function RedeemButton({ onPress }: { onPress: () => void }) {
  return (
    <MainButton
      icon={<InputCodeIcon color={theme().white} size={19} />}
      label="输入序号"
      onPress={onPress}
      style={styles.button}
    />
  );
});

const styles = StyleSheet.create({
  button: { minHeight: minTouch, ...shadows.card },
});
