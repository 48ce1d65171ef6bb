import { useWindowDimensions } from 'react-native';

import { useInsets } from '@/components/ui';

export interface HomeLayout {
  /** Less room, or larger text: everything stands closer. */
  compact: boolean;
  tiny: boolean;
  /** The text is so large that a label and its value need a line each. */
  largeText: boolean;
  fontScale: number;
  heroHeight: number;
  /** Diameter of the connect button with its glow. */
  buttonSize: number;
}

export function useHomeLayout(): HomeLayout {
  const { width, height, fontScale } = useWindowDimensions();
  const { top, bottom } = useInsets();
  const usable = height - top - bottom;
  const largerText = fontScale >= 1.15;
  const compact = usable <= 800 || width <= 360 || largerText;
  const short = usable <= 740 || largerText;
  return {
    compact,
    tiny: usable <= 700,
    largeText: fontScale >= 1.3,
    fontScale,
    heroHeight: short ? 168 : compact ? 190 : 224,
    buttonSize: compact ? 146 : 182,
  };
}
