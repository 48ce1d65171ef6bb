import { ramps, twinOutline, twinStar } from './logo';
import { svg, verticalGradient } from './svg';

/** Pictures that the system shows outside the app, in pixels. */
const white = { large: ramps.white, small: ramps.white };
const ground = `${verticalGradient('ground', ['#1fdc84', '#00a655', '#008646'])}<path d="M0 0h108v108H0z" fill="url(#ground)"/>`;

/** Android crops a 108 unit square to shapes of its own; only the middle 66 units always show. */
const inSafeZone = twinStar('sign', 25, 24, 58, white);

/** One flat colour, for icons that follow the user's wallpaper and for notifications. */
const silhouette = `<path d="${twinOutline(25, 24, 58)}" fill="#fff"/>`;

export const launcher = [
  { file: 'icon', pixels: 1024, svg: svg(108, 108, ground + twinStar('sign', 15, 14, 78, white)) },
  { file: 'adaptive-foreground', pixels: 1024, svg: svg(108, 108, inSafeZone) },
  { file: 'adaptive-background', pixels: 1024, svg: svg(108, 108, ground) },
  { file: 'adaptive-monochrome', pixels: 1024, svg: svg(108, 108, silhouette) },
  { file: 'notification', pixels: 96, svg: `<svg xmlns="http://www.w3.org/2000/svg" viewBox="25 24 58 58">${silhouette}</svg>` },
  { file: 'splash', pixels: 600, svg: svg(108, 108, twinStar('sign', 4, 3.5, 100)) },
  { file: 'favicon', pixels: 96, svg: svg(108, 108, twinStar('sign', 0, 0, 108)) },
];
