import { ActivityIndicator, StyleSheet, View } from 'react-native';

import { theme } from '@/components/theme';

interface SpinnerProps {
  size?: 'small' | 'large';
  color?: string;
  accessibilityLabel?: string;
  testID?: string;
}

export function Spinner({ size = 'small', color = theme().primary, accessibilityLabel = '加载中', testID }: SpinnerProps) {
  return <ActivityIndicator accessibilityLabel={accessibilityLabel} color={color} size={size} testID={testID} />;
}

/** Fills the screen while there is nothing else to show. The spinner's identifier is `testID` + ".indicator". */
export function LoadingView({ testID }: { testID?: string }) {
  return (
    <View style={[styles.screen, { backgroundColor: theme().bgEnd }]} testID={testID}>
      <Spinner size="large" testID={testID && `${testID}.indicator`} />
    </View>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1, alignItems: 'center', justifyContent: 'center' },
});
