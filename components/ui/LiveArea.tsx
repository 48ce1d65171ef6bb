import { type Ref } from 'react';
import { View, type ViewProps } from 'react-native';

/** The screen reader tells what changes in here. Android drops a view that draws nothing, and its live region with it. */
export function LiveArea(props: ViewProps & { ref?: Ref<View> }) {
  return <View accessibilityLiveRegion="polite" collapsable={false} {...props} />;
}
