/*
 * Builds the brand pictures as SVG text while the module loads, and exports them as a list of file
 * names, sizes and markup. Helper functions return fragments of markup, which are joined in
 * painting order, so that later shapes cover earlier ones; `picture` then wraps the result with
 * its size. Shapes find their gradients and filters by id, so an id must be unique within one
 * drawing. Separate drawings do reuse ids with different values, as `soft` and `air` show, so such
 * fragments cannot be merged into one picture unless the ids are renamed.
 */
import { cutStar, ramps, starOutline, twinStar } from './logo';
import { type Picture, svg, verticalGradient } from './svg';
import { world } from './world';

const picture = (file: string, width: number, height: number, drawing: string): Picture => ({
  file,
  width,
  height,
  svg: svg(width, height, drawing),
});

/**
 * The filter's region reaches half the shape's box beyond each side, because SVG's default of a
 * tenth would cut a blur off sooner. That room grows with the shape and not with `amount`: a
 * shadow 3.6 high gets 1.8 above and below.
 */
const blur = (id: string, amount: number) =>
  `<filter id="${id}" x="-50%" y="-50%" width="200%" height="200%"><feGaussianBlur stdDeviation="${amount}"/></filter>`;

/** A four-pointed gleam. */
const gleam = (x: number, y: number, r: number, color: string) =>
  `<path fill="${color}" d="M${x} ${y - r}Q${x + r * 0.14} ${y - r * 0.14} ${x + r} ${y}Q${x + r * 0.14} ${y + r * 0.14} ${x} ${y + r}Q${x - r * 0.14} ${y + r * 0.14} ${x - r} ${y}Q${x - r * 0.14} ${y - r * 0.14} ${x} ${y - r}Z"/>`;

/** The sign without margins, in a format of 19 to 17. */
const trimmedSign = (file: string, width: number) => {
  const height = (width * 17) / 19;
  // The square of the sign is larger than the height, so its upper and lower margins fall outside
  // the picture. At a width of 228 the height is 204 and the square 224.4, which puts it at x 1.8
  // and y -10.2. Widths that are multiples of 19 keep the height whole.
  const size = height * 1.1;
  return picture(file, width, height, twinStar('sign', (width - size) / 2, (height - size) / 2, size));
};

/** The sign in white on a green tile: what a member taps to open the app. */
function tile(size: number, corner: number): string {
  const inner = size * 0.72;
  // The shining edge is inset by half its stroke, 0.006 of the size, so that its outer side meets
  // the tile's edge instead of being cut in half. A corner of half the size makes the tile a
  // circle, as for `app-badge`.
  return (
    `${verticalGradient('tile', ['#1fdc84', '#00a655', '#008646'])}${verticalGradient('shine', ['#ffffff66', '#ffffff00'])}` +
    `<rect width="${size}" height="${size}" rx="${corner}" fill="url(#tile)"/>` +
    `<rect x="${size * 0.006}" y="${size * 0.006}" width="${size * 0.988}" height="${size * 0.988}" rx="${corner * 0.98}" fill="none" stroke="url(#shine)" stroke-width="${size * 0.012}"/>` +
    twinStar('sign', (size - inner) / 2, (size - inner) / 2, inner, { large: ramps.white, small: ramps.white })
  );
}

/** A globe that carries the sign's small star as its pin, on a field of 64. */
function globe(): string {
  // The pin's white disc ends at x 63.5 and y 62.5, just inside the field. It separates the pin
  // from the green ball beneath it.
  return (
    '<radialGradient id="ball" cx="0.34" cy="0.26" r="0.85"><stop offset="0" stop-color="#9af5c8"/><stop offset="0.42" stop-color="#1fcb7c"/><stop offset="1" stop-color="#007f43"/></radialGradient>' +
    '<circle cx="30" cy="31" r="27" fill="url(#ball)"/>' +
    '<g fill="none" stroke="#fff" stroke-opacity="0.5" stroke-width="1.8" stroke-linecap="round"><path d="M4.6 24Q30 32 55.4 24M5 40Q30 47 55 40M30 4C10 20 10 42 30 58M30 4C50 20 50 42 30 58M30 4V58"/></g>' +
    '<circle cx="49" cy="48" r="14.5" fill="#fff"/><circle cx="49" cy="48" r="12" fill="#e3f8ec"/>' +
    cutStar('pin', 49, 48, 10.4, ramps.green)
  );
}

function map(): string {
  const pitch = 5;
  // Odd rows shift by half a pitch and rows lie 5 × √3 / 2, about 4.33, apart, so each dot is 5
  // away from its nearest neighbours, diagonal ones included. The first dot of an even row sits at
  // x 5.5, that of an odd row at 8. The 390 by 180 picture has room for 77 columns and 41 rows.
  const dots = world.flatMap((row, y) =>
    [...row].map((mark, x) =>
      mark === '#' ? `<circle cx="${(x + 0.5 + (y % 2) / 2) * pitch + 3}" cy="${(y * pitch * Math.sqrt(3)) / 2 + 5}" r="1.75"/>` : '',
    ),
  );
  return `<g fill="#7fd0a6">${dots.join('')}</g>`;
}

function pin(light: string, dark: string): string {
  // The tip ends at y 27.8, on the shadow's centre at 28. The white hole shares its centre with
  // the round head, so both must move together.
  return (
    `${verticalGradient('body', [light, dark])}${blur('soft', 1)}<ellipse cx="12" cy="28" rx="5" ry="1.8" fill="#0c2036" fill-opacity="0.25" filter="url(#soft)"/>` +
    '<path d="M12 2a9.4 9.4 0 0 1 9.4 9.4c0 6.4-6.3 11.6-9.4 16.4-3.1-4.8-9.4-10-9.4-16.4A9.4 9.4 0 0 1 12 2Z" fill="url(#body)" stroke="#fff" stroke-width="1.4"/>' +
    '<circle cx="12" cy="11.4" r="3.7" fill="#fff"/>'
  );
}

/** A plate with a see-through rim. Its own shading is in its transparency, so that it survives being tinted. */
function plate(): string {
  // The wide disc also lies under the face: at the top, 0.84 over 0.36 covers about 0.9 of what is
  // behind.
  return (
    '<linearGradient id="face" x1="0.3" y1="0" x2="0.6" y2="1"><stop offset="0" stop-color="#fff" stop-opacity="0.84"/><stop offset="0.55" stop-color="#fff"/><stop offset="1" stop-color="#f0faf5"/></linearGradient>' +
    '<circle cx="73" cy="73" r="73" fill="#fff" fill-opacity="0.36"/><circle cx="73" cy="73" r="63" fill="url(#face)"/>'
  );
}

function glow(): string {
  // Up to the first stop, 0.6 of the radius or 54.6, the colour stays even at half opacity; from
  // there it fades to nothing at the edge.
  return (
    '<radialGradient id="glow"><stop offset="0.6" stop-color="#1fc67a" stop-opacity="0.5"/><stop offset="0.8" stop-color="#1fc67a" stop-opacity="0.26"/><stop offset="0.92" stop-color="#1fc67a" stop-opacity="0.07"/><stop offset="1" stop-color="#1fc67a" stop-opacity="0"/></radialGradient>' +
    '<circle cx="91" cy="91" r="91" fill="url(#glow)"/>'
  );
}

function gift(): string {
  return (
    `${verticalGradient('lid', ['#3fe59a', '#0fb765'])}${verticalGradient('box', ['#0fae60', '#008646'])}${verticalGradient('bow', ['#ffd861', '#f0a312'])}` +
    '<rect x="8" y="23" width="32" height="20" rx="3.5" fill="url(#box)"/><rect x="5" y="14.5" width="38" height="10.5" rx="3" fill="url(#lid)"/>' +
    '<path d="M20.5 14.5h7V43h-7z" fill="url(#bow)"/>' +
    '<path d="M24 14C20 4.5 11.5 3.5 11 9c-.4 4.4 7 5.4 13 5Zm0 0C28 4.5 36.5 3.5 37 9c.4 4.4-7 5.4-13 5Z" fill="none" stroke="url(#bow)" stroke-width="3.4" stroke-linejoin="round"/>'
  );
}

/** The star has lost its line: a broken orbit, and a sign that says so. */
function lostStar(): string {
  // The dashes of 1 become dots through their round caps, and so does the stroke of 0.1 under the
  // exclamation mark.
  return (
    `${blur('soft', 5)}<radialGradient id="air"><stop offset="0" stop-color="#c9f0dc"/><stop offset="0.7" stop-color="#dcf6e8" stop-opacity="0.8"/><stop offset="1" stop-color="#e9faf2" stop-opacity="0"/></radialGradient>` +
    '<circle cx="132" cy="108" r="106" fill="url(#air)"/>' +
    '<ellipse cx="132" cy="200" rx="62" ry="7" fill="#0b3b24" fill-opacity="0.16" filter="url(#soft)"/>' +
    '<g fill="none" stroke="#5dcb98" stroke-width="3.5" stroke-linecap="round"><path d="M40 140C14 120 44 84 92 66" stroke-dasharray="1 9"/><path d="M225 78c26 20-4 56-52 74" stroke-dasharray="1 9"/></g>' +
    cutStar('star', 132, 106, 86, ramps.grey, 9) +
    '<circle cx="40" cy="140" r="9" fill="#fff"/><circle cx="40" cy="140" r="5.5" fill="#1fc67a"/><circle cx="225" cy="78" r="9" fill="#fff"/><circle cx="225" cy="78" r="5.5" fill="#1fc67a"/>' +
    `${verticalGradient('alarm', ['#ff7f6c', '#d8372b'])}<circle cx="188" cy="160" r="27" fill="#fff"/><circle cx="188" cy="160" r="22" fill="url(#alarm)"/>` +
    '<path d="M188 149v12.5M188 170.5v.1" stroke="#fff" stroke-width="5" stroke-linecap="round"/>' +
    gleam(66, 40, 9, '#8fdcb6') +
    gleam(208, 34, 6, '#8fdcb6')
  );
}

function treasure(): string {
  // The white outline repeats the small star's position and radius, and its stroke adds 3 around
  // it to set gold off from green. Change both calls together.
  return (
    `${blur('soft', 2.6)}<radialGradient id="air"><stop offset="0" stop-color="#b6f1d2"/><stop offset="1" stop-color="#b6f1d2" stop-opacity="0"/></radialGradient>` +
    '<circle cx="74" cy="62" r="62" fill="url(#air)"/><ellipse cx="76" cy="116" rx="40" ry="4" fill="#0b3b24" fill-opacity="0.2" filter="url(#soft)"/>' +
    cutStar('large', 80, 60, 54, ramps.green, 6) +
    `<path d="${starOutline(38, 90, 22)}" fill="#fff" stroke="#fff" stroke-width="6" stroke-linejoin="round"/>${cutStar('small', 38, 90, 22, ramps.gold)}` +
    gleam(24, 34, 9, '#2fd185') +
    gleam(130, 96, 7, '#ffc93d') +
    gleam(128, 20, 5, '#2fd185')
  );
}

function plan(ground: readonly string[], sign: string): string {
  // The sign comes last, or the ground would hide it. Its own ids must not include `ground`.
  return `${verticalGradient('ground', ground)}<rect width="56" height="56" rx="16" fill="url(#ground)"/>${sign}`;
}

/**
 * Most drawings have fixed coordinates, so a size here has to suit them: `best-location` is the
 * globe's 64 plus a margin of 8 on each side.
 */
export const brand: Picture[] = [
  picture('splash-logo', 240, 240, twinStar('sign', 24, 24, 192)),
  trimmedSign('splash-logo-trim', 228),
  trimmedSign('logo-trim', 76),
  picture('home-star', 96, 96, twinStar('sign', 9, 9, 78)),
  picture('error-star', 265, 220, lostStar()),
  picture('home-map', 390, 180, map()),
  picture('connect-glow', 182, 182, glow()),
  picture('connect-base', 146, 146, plate()),
  picture('pin-green', 24, 31, pin('#3fe59a', '#009c50')),
  picture('pin-red', 24, 31, pin('#ff8d7b', '#d8372b')),
  picture('gift', 48, 48, gift()),
  picture('best-location', 80, 80, `<g transform="translate(8 8)">${globe()}</g>`),
  picture('best-location-trim', 64, 64, globe()),
  picture('app-badge', 64, 64, tile(64, 32)),
  picture('ui008-logo-avatar', 96, 96, tile(96, 26)),
  picture('store-hero-star', 148, 128, treasure()),
  picture('store-plan-month', 56, 56, plan(['#e8fbf1', '#c5f1d9'], cutStar('star', 28, 28, 19, ramps.green))),
  picture(
    'store-plan-year',
    56,
    56,
    plan(['#1fdc84', '#008f4a'], twinStar('sign', 6, 5, 44, { large: ramps.white, small: ramps.white })),
  ),
  picture(
    'store-plan-two-year',
    56,
    56,
    plan(['#0f7a48', '#063f28'], twinStar('sign', 6, 5, 44, { large: ramps.gold, small: ramps.gold })),
  ),
];
