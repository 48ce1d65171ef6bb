import { useWindowDimensions } from 'react-native';

import { minTouch, space, type } from '@/components/theme';
import { useInsets } from '@/components/ui';

export interface HomeLayout {
  /** Less room, or larger text: everything stands closer. */
  compact: boolean;
  tiny: boolean;
  /** The text is so large that a label and its value need a line each. */
  largeText: boolean;
  fontScale: number;
  barHeight: number;
  /** Where there is room below the offline banner, from the top of the window. */
  belowBanner: number;
  heroHeight: number;
  /** Space above the hero, and between the cards. */
  top: number;
  gap: number;
  /** Height of a line of the status card. */
  rowHeight: number;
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
  const tiny = usable <= 700;
  const barHeight = compact ? minTouch : minTouch + 8;
  return {
    compact,
    tiny,
    largeText: fontScale >= 1.3,
    fontScale,
    barHeight,
    belowBanner: top + barHeight + type.label.lineHeight * fontScale + 4 + space.sm,
    heroHeight: short ? 168 : compact ? 190 : 224,
    top: tiny ? 0 : 8,
    gap: tiny ? 8 : compact ? 10 : 12,
    rowHeight: tiny ? 26 : compact ? 28 : 32,
    buttonSize: compact ? 146 : 182,
  };
}
