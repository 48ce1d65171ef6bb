import type { StyleProp, ViewStyle } from 'react-native';
import Svg, { Path } from 'react-native-svg';

import { ICON_PATHS } from './icon-paths';

export type IconName = keyof typeof ICON_PATHS;

interface IconProps {
  name: IconName;
  color: string;
  size: number;
  style?: StyleProp<ViewStyle>;
}

/** Decoration: the text or the control beside it says what it means. */
export function Icon({ name, color, size, style }: IconProps) {
  return (
    <Svg aria-hidden height={size} style={[{ flexShrink: 0 }, style]} viewBox="0 0 24 24" width={size}>
      <Path d={ICON_PATHS[name]} fill={color} />
    </Svg>
  );
}
