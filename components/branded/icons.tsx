/*
 * Holds the vector icons of the branded screens. Drawing sets up a square view box and scales it
 * to the wanted size; Outline adds one shared stroke on top of it, and most icons are just paths
 * inside Outline. Coordinates and stroke widths are in units of the box, 24, 48 or 64, so a path
 * moved to another icon needs its box as well.
 */
import { memo, type ReactNode } from 'react';
import { Circle, G, Path, Rect, Svg } from 'react-native-svg';

/** The outline that tools/images gives the brand's sign. */
const twinStars =
  'M26.51 4.12Q27.5 2 28.49 4.12L33.21 14.23Q33.7 15.29 34.77 15.79L44.88 20.51Q47 21.5 44.88 22.49L34.77 27.21' +
  'Q33.7 27.7 33.21 28.77L28.49 38.88Q27.5 41 26.51 38.88L21.79 28.77Q21.3 27.7 20.23 27.21L10.12 22.49' +
  'Q8 21.5 10.12 20.51L20.23 15.79Q21.3 15.29 21.79 14.23ZM10.99 27.09Q11.5 26 12.01 27.09L14.43 32.27' +
  'Q14.68 32.82 15.23 33.07L20.41 35.49Q21.5 36 20.41 36.51L15.23 38.93Q14.68 39.18 14.43 39.73L12.01 44.91' +
  'Q11.5 46 10.99 44.91L8.57 39.73Q8.32 39.18 7.77 38.93L2.59 36.51Q1.5 36 2.59 35.49L7.77 33.07' +
  'Q8.32 32.82 8.57 32.27Z';

/**
 * Drawn for the box of 24 and centred on 12. It runs from 2.28 to 21.72 in height, and half of the
 * 2 wide stroke on either side still leaves it inside the box.
 */
const cog =
  'M9.06 5.37Q9.84 4.92 9.93 4.03L10.02 3.18Q10.11 2.28 11.01 2.28L12.99 2.28Q13.89 2.28 13.98 3.18' +
  'L14.07 4.03Q14.16 4.92 14.94 5.37L16.27 6.14Q17.05 6.59 17.87 6.22L18.65 5.87Q19.47 5.51 19.92 6.28' +
  'L20.91 8Q21.36 8.78 20.63 9.31L19.94 9.81Q19.21 10.34 19.21 11.24L19.21 12.77' +
  'Q19.21 13.67 19.94 14.19L20.63 14.7Q21.36 15.22 20.91 16L19.92 17.72Q19.47 18.5 18.65 18.13' +
  'L17.87 17.78Q17.05 17.41 16.27 17.86L14.94 18.63Q14.16 19.08 14.07 19.97L13.98 20.82' +
  'Q13.89 21.72 12.99 21.72L11.01 21.72Q10.11 21.72 10.02 20.82L9.93 19.97Q9.84 19.08 9.06 18.63' +
  'L7.73 17.86Q6.95 17.41 6.13 17.78L5.35 18.13Q4.53 18.5 4.08 17.72L3.09 16Q2.64 15.22 3.37 14.7' +
  'L4.06 14.19Q4.79 13.67 4.79 12.77L4.79 11.24Q4.79 10.34 4.06 9.81L3.37 9.31Q2.64 8.78 3.09 8' +
  'L4.08 6.28Q4.53 5.51 5.35 5.87L6.13 6.22Q6.95 6.59 7.73 6.14Z';

interface IconProps {
  size: number;
  /**
   * Used as fill or as stroke, whichever the icon is drawn with.
   */
  color: string;
}

/** The sign in one colour. */
export const HexStarIcon = memo(function HexStarIcon({ size, color }: IconProps) {
  return (
    <Drawing box={48} size={size}>
      <Path d={twinStars} fill={color} />
    </Drawing>
  );
});

export const BoltIcon = memo(function BoltIcon({ size, color }: IconProps) {
  // The path is closed, but Outline sets no fill, so the bolt stays hollow.
  return (
    <Outline box={48} color={color} size={size} width={2.7}>
      <Path d="M29.5 5.5L11.5 27h10.6L18.5 42.5 36.5 21H25.9Z" />
    </Outline>
  );
});

export const PowerIcon = memo(function PowerIcon({ size, color }: IconProps) {
  // The arc takes the long way round, from 15,14 down to the bottom at 41 and up to 33,14. This
  // leaves a gap of 18 at the top for the upright line; with the large-arc flag at 0 only a
  // shallow curve would remain.
  return (
    <Outline box={48} color={color} size={size} width={3.1}>
      <Path d="M24 6.5V24M15 14A15 15 0 1 0 33 14" />
    </Outline>
  );
});

export const NavHomeIcon = memo(function NavHomeIcon({ size, color }: IconProps) {
  // The walls start at 9.5, where the roof line passes at about 9.25, so the strokes overlap and
  // no gap shows.
  return (
    <Outline box={24} color={color} size={size} width={2}>
      <Path d="M3.5 11.2L12 4l8.5 7.2M5.8 9.5V19a1.2 1.2 0 0 0 1.2 1.2h10a1.2 1.2 0 0 0 1.2-1.2V9.5M9.8 20v-5.2h4.4V20" />
    </Outline>
  );
});

export const NavServerIcon = memo(function NavServerIcon({ size, color }: IconProps) {
  // The two strokes of length .01 show as round dots only because Outline sets round line caps.
  // They sit at 8 and 16, the middle of each box.
  return (
    <Outline box={24} color={color} size={size} width={2}>
      <Rect height={5} rx={1} width={16} x={4} y={5.5} />
      <Rect height={5} rx={1} width={16} x={4} y={13.5} />
      <Path d="M7.2 8h.01M7.2 16h.01" />
    </Outline>
  );
});

export const NavSettingsIcon = memo(function NavSettingsIcon({ size, color }: IconProps) {
  return (
    <Outline box={24} color={color} size={size} width={2}>
      <Path d={cog} />
      <Circle cx={12} cy={12} r={3.5} />
    </Outline>
  );
});

/** A frame whose open corner gleams: the app picks the place. */
export const SmartSelectIcon = memo(function SmartSelectIcon({ size }: { size: number }) {
  // Uses Drawing directly, since it mixes a stroked frame with filled stars. The greens are fixed
  // and do not follow the theme. The frame stops at 33,9 and starts again at 55,31, which leaves
  // the corner free for the star around 47,17.
  return (
    <Drawing box={64} size={size}>
      <Path
        d="M33 9H18A10 10 0 0 0 8 19v27a10 10 0 0 0 10 10h27a10 10 0 0 0 10-10V31"
        fill="none"
        stroke="#16c172"
        strokeLinecap="round"
        strokeLinejoin="round"
        strokeWidth={5.2}
      />
      <Path d="M47 2Q49 15 62 17 49 19 47 32 45 19 32 17 45 15 47 2Z" fill="#16c172" />
      <Path d="M25 29Q26.5 38.5 36 40 26.5 41.5 25 51 23.5 41.5 14 40 23.5 38.5 25 29Z" fill="#058047" />
    </Drawing>
  );
});

export const InputCodeIcon = memo(function InputCodeIcon({ size, color }: IconProps) {
  // Both sides curve inwards by a radius of 2.5 at mid-height, and short dashes stand for the top
  // and bottom edges between them.
  return (
    <Outline box={24} color={color} size={size} width={2}>
      <Path d="M5.5 5.5A2.5 2.5 0 0 0 3 8v1.5a2.5 2.5 0 0 1 0 5V16a2.5 2.5 0 0 0 2.5 2.5M18.5 5.5A2.5 2.5 0 0 1 21 8v1.5a2.5 2.5 0 0 0 0 5V16a2.5 2.5 0 0 1-2.5 2.5" />
      <Path d="M9 5.5h1.2M13.8 5.5H15M9 18.5h1.2M13.8 18.5H15" />
    </Outline>
  );
});

interface DrawingProps {
  /** Side of the square that the shapes are drawn in. */
  box: number;
  size: number;
  children: ReactNode;
}

/**
 * One unit of the box becomes size / box on screen: at size 24, a box of 48 halves everything
 * drawn in it.
 */
function Drawing({ box, size, children }: DrawingProps) {
  return (
    <Svg height={size} viewBox={`0 0 ${box} ${box}`} width={size}>
      {children}
    </Svg>
  );
}

/**
 * The stroke width scales with the drawing: 3.1 in a box of 48 comes out as 1.55 at size 24. The
 * shapes inherit fill and stroke from the group unless they set their own.
 */
function Outline({ color, width, children, ...rest }: DrawingProps & { color: string; width: number }) {
  return (
    <Drawing {...rest}>
      <G fill="none" stroke={color} strokeLinecap="round" strokeLinejoin="round" strokeWidth={width}>
        {children}
      </G>
    </Drawing>
  );
}
