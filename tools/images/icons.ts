/*
 * Builds the app's icons as SVG strings, all at the moment the module loads. Small helpers turn
 * path data or coordinates into fragments that name no icon colour. A table pairs such fragments
 * with a colour, and a wrapper puts them in a group whose fill and stroke they inherit. The
 * exported list joins the table's entries with a few icons that stand outside its naming scheme,
 * and the render script turns it into PNG files.
 */
import { starOutline } from './logo';
import { type Picture, svg } from './svg';

/**
 * Each icon is one colour on transparency, so that the app can tint it: lines two units wide with round ends on a grid
 * of 24, and a veil of the same colour inside closed shapes.
 */
const green = '#059a50';
const ink = '#0c2036';
const grey = '#84949f';
const red = '#d8372b';

/**
 * The centre lies below 12 because a five-tipped star reaches a full radius up but only about 0.81
 * of it down: with radius 10 it spans roughly 2.8 to 20.9, close to the middle of the grid.
 */
const favourite = (radius: number) => starOutline(12, 12.8, radius, { tips: 5, inner: 0.5 });

/**
 * Without `fill="none"` the group's fill would be inherited, and SVG fills even an open path as if
 * it were closed.
 */
const line = (d: string) => `<path d="${d}" fill="none"/>`;
/**
 * Only the fill is thinned; the inherited stroke keeps its full strength and draws the outline.
 */
const shape = (d: string) => `<path d="${d}" fill-opacity="0.15"/>`;
/**
 * Dropping the stroke keeps the shape at its drawn size, as a stroke adds one unit all round. That
 * is why the filled favourite star has radius 11 and the outlined one 10: both end up about
 * equally large.
 */
const solid = (d: string) => `<path d="${d}" stroke="none"/>`;
/**
 * `x` and `y` give the upper left corner of the edge, and the stroke lies half outside it: a box
 * at 6.5 with width 11 covers 5.5 to 18.5.
 */
const box = (x: number, y: number, width: number, height: number, radius: number) =>
  `<rect x="${x}" y="${y}" width="${width}" height="${height}" rx="${radius}" fill-opacity="0.15"/>`;
/**
 * The stroke adds one unit to the radius, so a ring of 8.7 around 12 reaches from 2.3 to 21.7 and
 * stays inside the grid.
 */
const ring = (cx: number, cy: number, radius: number) =>
  `<circle cx="${cx}" cy="${cy}" r="${radius}" fill-opacity="0.15"/>`;
/**
 * Without a stroke a dot is 2.6 units across, slightly wider than a line; the inherited stroke
 * would swell it to 4.6.
 */
const dots = (...centres: [number, number][]) =>
  centres.map(([x, y]) => `<circle cx="${x}" cy="${y}" r="1.3" stroke="none"/>`).join('');
/** A full disc with a sign cut out of it. */
const disc = (sign: string) =>
  '<mask id="sign"><path d="M0 0h24v24H0z" fill="#fff" stroke="none"/>' +
  `<path d="${sign}" fill="none" stroke="#000" stroke-width="2.4"/></mask>` +
  '<circle cx="12" cy="12" r="10" stroke="none" mask="url(#sign)"/>';

/**
 * Bare path data, not an element, because `disc` places it in the `d` of its mask.
 */
const tick = 'M7.6 12.4l3 3 5.8-6.4';
const back = line('M15 4.5L7.5 12l7.5 7.5');
const chevron = line('M9.2 5.5l6.5 6.5-6.5 6.5');
/**
 * The arc's ends are 13.6 apart on a radius of 8.9, and `Z` joins them as the flat base. The
 * needle starts in the dot at its pivot.
 */
const gauge = shape('M5.2 18.6a8.9 8.9 0 1 1 13.6 0Z') + line('M12 13.4l3.9-4.3') + dots([12, 13.4]);
/**
 * The half circles of radius 2.7 run against the direction of the outline, so they bite into the
 * sides instead of bulging out. The strokes of 0.4 become short dashes 2.4 long through their
 * round ends.
 */
const coupon =
  shape(
    'M3.5 9.3V7A1.7 1.7 0 0 1 5.2 5.3h13.6A1.7 1.7 0 0 1 20.5 7v2.3a2.7 2.7 0 0 0 0 5.4V17a1.7 1.7 0 0 1-1.7 1.7H5.2A1.7 1.7 0 0 1 3.5 17v-2.3a2.7 2.7 0 0 0 0-5.4Z',
  ) + line('M14.2 9v.4M14.2 11.8v.4M14.2 14.6v.4');
/**
 * The gap between the halves, from 8.8 to 15.2, is left for the icon that uses them: one adds a
 * bar across it, another marks above and below.
 */
const chain = line('M8.8 7.2H7.3a4.8 4.8 0 0 0 0 9.6h1.5M15.2 7.2h1.5a4.8 4.8 0 0 1 0 9.6h-1.5');
/**
 * The tail ends at 20.8, 9.5, almost on the arrowhead's corner at 21, 9.6, so the two strokes
 * merge.
 */
const again = line('M19.6 14.7a8 8 0 1 1-1.9-8.4l3.1 3.2M21 4.6v5h-5');
const power = line('M12 3.2v8.3M7.3 6.4a8 8 0 1 0 9.4 0');

/**
 * The part before the first hyphen becomes the file's prefix. The render script picks some icons
 * out by their full file name, so renaming a key here without changing its list there raises no
 * error but changes which sizes are drawn.
 */
const drawings: Record<string, [drawing: string, color: string]> = {
  'ui003-back': [back, ink],
  'ui003-chevron-right': [chevron, grey],
  'ui003-disabled-dot': ['<circle cx="12" cy="12" r="4" stroke="none"/>', grey],
  'ui003-search': [ring(10.8, 10.8, 6.8) + line('M16 16l4.5 4.5'), ink],
  'ui003-selected-check': [disc(tick), green],
  'ui003-star-active': [solid(favourite(11)), green],
  'ui003-star-outline': [shape(favourite(10)), grey],

  'ui004-input-code': [coupon, green],
  'ui004-status-expired': [ring(12, 12, 8.7) + line('M12 7.2V12l3.2 2.4'), grey],
  'ui004-status-in-use': [shape('M13.4 3L5.2 13.4h5.6L10.4 21l8.4-10.6h-5.7Z'), green],
  'ui004-status-used': [ring(12, 12, 8.7) + line('M8.2 12.3l2.7 2.6 5-5.4'), grey],

  'ui005-back': [back, ink],
  'ui005-error-cross': [disc('M8.4 8.4l7.2 7.2M15.6 8.4l-7.2 7.2'), red],
  'ui005-info': [ring(12, 12, 8.7) + line('M12 11.4v4.8') + dots([12, 7.9]), green],
  'ui005-success-check': [disc(tick), green],

  'ui006-app-version': [shape('M12 3l7.8 4.4v9.2L12 21l-7.8-4.4V7.4Z') + line('M4.4 7.5l7.6 4.3 7.6-4.3M12 11.8V21'), green],
  'ui006-device': [box(6.5, 2.8, 11, 18.4, 2.6) + line('M11 17.8h2'), green],
  'ui006-issue-code': [coupon, green],
  'ui006-issue-connection': [chain + line('M12 4.2v2.6M12 17.2v2.6'), green],
  'ui006-issue-more': [ring(12, 12, 8.7) + dots([8, 12], [12, 12], [16, 12]), green],
  'ui006-issue-speed': [gauge, green],
  'ui006-server': [box(3.8, 4, 16.4, 6.6, 2) + box(3.8, 13.4, 16.4, 6.6, 2) + dots([7.4, 7.3], [7.4, 16.7]), green],
  'ui006-status': [line('M2.8 12h4l2.9-7 4.6 14 2.9-7h4'), green],

  'ui007-change-server': [line('M7.2 3.8L3.5 7.5l3.7 3.7M3.8 7.5H17M16.8 12.8l3.7 3.7-3.7 3.7M20.2 16.5H7'), green],
  'ui007-feedback': [
    shape(
      'M5.6 4h12.8A1.9 1.9 0 0 1 20.3 5.9v8.4a1.9 1.9 0 0 1-1.9 1.9H11.6L7.2 20v-3.8H5.6a1.9 1.9 0 0 1-1.9-1.9V5.9A1.9 1.9 0 0 1 5.6 4Z',
    ) + line('M8 8.4h8M8 11.8h4.6'),
    green,
  ],
  'ui007-retry': [again, green],
  'ui007-signal': [
    `<g stroke-width="2.8">${line('M4.2 19v-2.4M9.4 19v-5.6M14.6 19v-9.4M19.8 19V5.6')}</g>`,
    green,
  ],

  'ui008-calendar': [box(3.8, 5, 16.4, 15.4, 2.4) + line('M4 10h16M8.4 3v3.8M15.6 3v3.8') + dots([12, 15]), green],
  'ui008-chevron-right': [chevron, grey],
  'ui008-contact': [
    box(3.4, 12.6, 4, 6.2, 1.9) +
      box(16.6, 12.6, 4, 6.2, 1.9) +
      line('M3.6 14v-2a8.4 8.4 0 0 1 16.8 0v2M18.6 19a2.6 2.6 0 0 1-2.6 2.2h-2.6'),
    green,
  ],
  'ui008-link': [
    line(
      'M10 13.6a4.5 4.5 0 0 0 6.8.5l2.6-2.7a4.5 4.5 0 0 0-6.4-6.3l-1.4 1.4M14 10.4a4.5 4.5 0 0 0-6.8-.5l-2.6 2.7a4.5 4.5 0 0 0 6.4 6.3l1.4-1.4',
    ),
    green,
  ],
  'ui008-log': [
    shape('M6.6 3h7.2l5 5v11.2a1.8 1.8 0 0 1-1.8 1.8H6.6a1.8 1.8 0 0 1-1.8-1.8V4.8A1.8 1.8 0 0 1 6.6 3Z') +
      line('M13.6 3.2v5h5M8.4 12.6h7M8.4 16.4h4.4'),
    green,
  ],
  'ui008-log-faithful': [
    shape('M8.4 4.6H6.6a1.8 1.8 0 0 0-1.8 1.8v12.8A1.8 1.8 0 0 0 6.6 21h10.8a1.8 1.8 0 0 0 1.8-1.8V6.4a1.8 1.8 0 0 0-1.8-1.8h-1.8') +
      box(8.5, 2.8, 7, 3.8, 1.3) +
      line('M8.6 11.2h6.8M8.6 15.4h4.4'),
    green,
  ],
  'ui008-login': [ring(12, 7.9, 4.1) + shape('M4.6 20.4a7.4 6.6 0 0 1 14.8 0Z'), green],
  'ui008-logout': [
    line('M10 3.8H6.4a1.9 1.9 0 0 0-1.9 1.9v12.6a1.9 1.9 0 0 0 1.9 1.9H10M15.8 7.8L20 12l-4.2 4.2M19.6 12H9.8'),
    green,
  ],
  'ui008-network-check': [
    line(
      'M20.6 11.4a8.7 8.7 0 1 0-9.4 9.2M3.5 12h8.6M12 3.4c-2.5 2.3-3.7 5.2-3.7 8.6 0 3.3 1 6 3 8.3M12 3.4c2 1.9 3.2 4.1 3.6 6.7M14 17.4l2.4 2.4 4.6-5',
    ),
    green,
  ],
  'ui008-permanent-link': [chain + line('M8.2 12h7.6'), green],
  'ui008-quick-login': [
    line(
      'M12 11v3.4M8.6 17v-5.2a3.4 3.4 0 0 1 6.8 0v3M5.2 14.4v-2.6a6.8 6.8 0 0 1 13.6 0v4.4M12 17.8v2.6M15.4 18.2c0 .8-.1 1.5-.3 2.2M7 4.2a9.6 9.6 0 0 1 10 0',
    ),
    green,
  ],
  'ui008-quota': [shape('M10.8 4.6a8.3 8.3 0 1 0 8.6 8.6h-8.6Z') + shape('M14.6 3.2a8.2 8.2 0 0 1 6.2 6.2h-6.2Z'), green],
  'ui008-regenerate': [
    line('M20.8 4.4v4.9h-4.9M3.2 19.6v-4.9h4.9M4.4 9.4a8 8 0 0 1 13.3-3l3.1 2.9M3.2 14.7l3.1 2.9a8 8 0 0 0 13.3-3'),
    green,
  ],
  'ui008-security': [
    shape('M12 3l7.6 2.8v5.5c0 4.6-3 8-7.6 9.8-4.6-1.8-7.6-5.2-7.6-9.8V5.8Z') + line('M8.7 11.9l2.4 2.4 4.3-4.7'),
    green,
  ],
  'ui008-speed': [gauge, green],
  'ui008-store': [
    line('M4.8 11.6v7.2a1.8 1.8 0 0 0 1.8 1.8h10.8a1.8 1.8 0 0 0 1.8-1.8v-7.2M9.6 20.4v-4.8h4.8v4.8') +
      shape('M5.4 3.4h13.2L21 8.6a3 3 0 0 1-6 .2 3 3 0 0 1-6 0 3 3 0 0 1-6-.2Z'),
    green,
  ],
  'ui008-telegram': [
    shape('M20.6 11.4a8.2 8.2 0 0 1-12 7.3L3.6 20.2l1.5-4.8a8.2 8.2 0 1 1 15.5-4Z') + line('M8.8 9.8h7M8.8 13.4h4.2'),
    green,
  ],

  'ui009-back': [back, ink],
  'ui009-check-ok': [disc(tick), green],
  'ui009-chevron-right': [chevron, grey],
  'ui009-connect-power': [power, green],
  'ui009-network-health': [ring(12, 12, 8.9) + line('M6 12h2.6l1.9-4 3 8 1.9-4H18'), green],
  'ui009-retest': [again, green],
  'ui009-tools': [
    shape('M16.4 3.7a5.6 5.6 0 0 0-7.2 7.2l-5 5a2.8 2.8 0 0 0 3.9 3.9l5-5a5.6 5.6 0 0 0 7.2-7.2l-3.2 3.2-3.1-.8-.8-3.1Z'),
    green,
  ],
};

/**
 * The grid of 24 is shown at 32 layout units, so a line of 2 comes out about 2.7 wide. Attributes
 * on a fragment win over the group's, as with the thicker bars of the signal icon.
 */
const picture = (file: string, drawing: string, color: string): Picture => ({
  file,
  width: 32,
  height: 32,
  svg: svg(
    24,
    24,
    `<g fill="${color}" stroke="${color}" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">${drawing}</g>`,
  ),
});

/**
 * `replace` with a string changes the first hyphen only: `ui003-chevron-right` becomes
 * `ic/ui003-icon-chevron-right`.
 */
export const icons: Picture[] = [
  ...Object.entries(drawings).map(([key, [drawing, color]]) =>
    picture(`ic/${key.replace('-', '-icon-')}`, drawing, color),
  ),
  picture('ip-globe', ring(12, 12, 8.7) + line('M3.5 12h17M12 3.4c-5 5-5 12.2 0 17.2 5-5 5-12.2 0-17.2'), green),
  picture('upload', line('M12 16V4.4M7 9.2l5-5 5 5M4.4 15.6v2.6a2 2 0 0 0 2 2h11.2a2 2 0 0 0 2-2v-2.6'), green),
  picture('download', line('M12 4v11.6M7 10.8l5 5 5-5M4.4 15.6v2.6a2 2 0 0 0 2 2h11.2a2 2 0 0 0 2-2v-2.6'), green),
  picture('connect-power', power, green),
  picture('connect-star', solid(starOutline(12, 12, 10.5)), green),
  picture('connect-bolt', line('M14.4 2.8L5.6 13.2h5.2L9.6 21.2l8.8-10.4h-5.2Z'), green),
];
