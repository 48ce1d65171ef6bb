import { path, softPath, starPoints, type Point } from './svg';

/** Colours of a cut star, from its darkest facet to its brightest. */
export type Ramp = readonly [dark: string, light: string];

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

export function starOutline(cx: number, cy: number, radius: number, turn = 0): string {
  return softPath(starPoints(cx, cy, radius, { turn }), (i) => (i % 2 === 0 ? radius * 0.1 : radius * 0.03));
}

/** A six-pointed star cut like a stone: twelve facets around its centre, tips slightly rounded. */
export function cutStar(id: string, cx: number, cy: number, radius: number, ramp: Ramp, turn = 0): string {
  const points = starPoints(cx, cy, radius, { turn });
  const outline = starOutline(cx, cy, radius, turn);
  const facets = points.map((corner, i) => {
    const next = points[(i + 1) % points.length]!;
    const tip = i % 2 === 0 ? corner : next;
    const base = i % 2 === 0 ? next : corner;
    return `<path d="${path([[cx, cy], corner, next])}" fill="${mix(ramp, brightness([cx, cy], tip, base))}"/>`;
  });
  // A hair of stroke closes the seams that antialiasing leaves between neighbours.
  return `<clipPath id="${id}"><path d="${outline}"/></clipPath><g clip-path="url(#${id})"><path d="${outline}" fill="${mix(ramp, 0.5)}"/>${facets.join('')}</g>`;
}

/** The sign of the brand: a large star and a small one on its lower left tip, kept apart by a gap. */
export function twinStar(
  id: string,
  x: number,
  y: number,
  size: number,
  { large = ramps.green, small = ramps.deep }: { large?: Ramp; small?: Ramp } = {},
): string {
  const u = size / 48;
  const [sx, sy, sr] = [x + 12.2 * u, y + 33 * u, 10 * u];
  return (
    `<mask id="${id}-gap"><rect x="${x}" y="${y}" width="${size}" height="${size}" fill="#fff"/><path d="${starOutline(sx, sy, sr)}" stroke="#000" stroke-width="${3.2 * u}" stroke-linejoin="round"/></mask>` +
    `<g mask="url(#${id}-gap)">${cutStar(`${id}-large`, x + 27.8 * u, y + 24 * u, 18 * u, large)}</g>` +
    cutStar(`${id}-small`, sx, sy, sr, small)
  );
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
