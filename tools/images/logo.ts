import { path, softPath, starPoints, type Point, type StarShape } from './svg';

/** Colours of a cut star, from its darkest facet to its brightest. */
type Ramp = readonly [dark: string, light: string];

export const ramps = {
  green: ['#009c50', '#3fe59a'],
  deep: ['#00743b', '#12c274'],
  white: ['#c9f3de', '#ffffff'],
  gold: ['#e08a00', '#ffd861'],
  grey: ['#9fb0a8', '#dfe8e3'],
  coral: ['#d8402f', '#ff9a86'],
} satisfies Record<string, Ramp>;

/** The light of the whole family falls from the upper left. */
const light: Point = [-0.55, -0.835];

/** The brand's star has four tips. */
const BRAND_STAR = { tips: 4, inner: 0.45 };

export function starOutline(cx: number, cy: number, radius: number, shape: StarShape = BRAND_STAR): string {
  return softPath(starPoints(cx, cy, radius, shape), (i) => radius * (i % 2 === 0 ? 0.12 : 0.06));
}

/** A four-pointed star cut like a stone: eight facets around its centre, tips slightly rounded. */
export function cutStar(id: string, cx: number, cy: number, radius: number, ramp: Ramp, turn = 0): string {
  const shape = { ...BRAND_STAR, turn };
  const points = starPoints(cx, cy, radius, shape);
  const outline = starOutline(cx, cy, radius, shape);
  const facets = points.map((corner, i) => {
    const next = points[(i + 1) % points.length]!;
    const tip = i % 2 === 0 ? corner : next;
    const base = i % 2 === 0 ? next : corner;
    return `<path d="${path([[cx, cy], corner, next])}" fill="${mix(ramp, brightness([cx, cy], tip, base))}"/>`;
  });
  // A hair of stroke closes the seams that antialiasing leaves between neighbours.
  return `<clipPath id="${id}"><path d="${outline}"/></clipPath><g clip-path="url(#${id})"><path d="${outline}" fill="${mix(ramp, 0.5)}"/>${facets.join('')}</g>`;
}

type Place = readonly [cx: number, cy: number, radius: number];

/** Where the two stars of the sign stand in a square of this size. */
function twinPlaces(x: number, y: number, size: number): [large: Place, small: Place] {
  const u = size / 48;
  return [
    [x + 27.5 * u, y + 21.5 * u, 19.5 * u],
    [x + 11.5 * u, y + 36 * u, 10 * u],
  ];
}

/** The sign of the brand: a large star, and a small one at its lower left. */
export function twinStar(
  id: string,
  x: number,
  y: number,
  size: number,
  { large = ramps.green, small = ramps.deep }: { large?: Ramp; small?: Ramp } = {},
): string {
  const [first, second] = twinPlaces(x, y, size);
  return cutStar(`${id}-large`, ...first, large) + cutStar(`${id}-small`, ...second, small);
}

/** The sign as one flat path. */
export function twinOutline(x: number, y: number, size: number): string {
  return twinPlaces(x, y, size)
    .map((place) => starOutline(...place))
    .join('');
}

/** How much a facet faces the light: it slopes down from the ridge between centre and tip towards its base corner. */
function brightness([cx, cy]: Point, [tx, ty]: Point, [bx, by]: Point): number {
  const [rx, ry] = [tx - cx, ty - cy];
  const side = Math.sign(rx * (by - cy) - ry * (bx - cx));
  const length = Math.hypot(rx, ry);
  const slope: Point = [(-ry / length) * side, (rx / length) * side];
  return 0.5 + 0.5 * (slope[0] * light[0] + slope[1] * light[1]);
}

function mix([dark, bright]: Ramp, share: number): string {
  const channel = (color: string, i: number) => parseInt(color.slice(1 + i * 2, 3 + i * 2), 16);
  const mixed = [0, 1, 2].map((i) => Math.round(channel(dark, i) + (channel(bright, i) - channel(dark, i)) * share));
  return `#${mixed.map((value) => value.toString(16).padStart(2, '0')).join('')}`;
}
