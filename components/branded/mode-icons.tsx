/*
 * Draws the two mode icons as line drawings in a box of 22. Both hand their props on to LineIcon,
 * which owns the size, the stroke and the colour.
 */
import { memo, type ReactNode } from 'react';
import { Circle, Path, Svg } from 'react-native-svg';

interface ModeIconProps {
  /**
   * Left out, it becomes 22, the side of the view box, so that one unit is one point.
   */
  size?: number;
  color: string;
}

/** Near things under a roof of their own: what is close by stays outside the tunnel. */
export const SmartIcon = memo(function SmartIcon(props: ModeIconProps) {
  return (
    <LineIcon {...props}>
      <Path d="M3 13.2a8 8 0 0 1 16 0M6.8 13.2a4.2 4.2 0 0 1 8.4 0M8.4 17.4h5.2" />
    </LineIcon>
  );
});

export const GlobalIcon = memo(function GlobalIcon(props: ModeIconProps) {
  // With half the stroke added, the circle reaches from 1.9 to 20.1 and is not clipped.
  return (
    <LineIcon {...props}>
      <Circle cx={11} cy={11} r={8.2} />
      <Path d="M2.8 11h16.4M11 2.8c-4.6 4.6-4.6 11.8 0 16.4M11 2.8c4.6 4.6 4.6 11.8 0 16.4" />
    </LineIcon>
  );
});

function LineIcon({ size = 22, color, children }: ModeIconProps & { children: ReactNode }) {
  return (
    <Svg
      fill="none"
      height={size}
      stroke={color}
      strokeLinecap="round"
      strokeLinejoin="round"
      strokeWidth={1.8}
      viewBox="0 0 22 22"
      width={size}
    >
      {children}
    </Svg>
  );
}
