import { at, path, type Picture, type Point, starPoints, type StarShape, svg } from './svg';

/**
 * All flags share one format, 3:2, so that they line up in a list. Flags that are longer by law keep their height,
 * canton and signs, and lose length at the fly.
 */
const W = 900;
const H = 600;

const paint = (color: string) => `<path fill="${color}" d="M0 0h${W}v${H}H0z"/>`;
const band = (color: string, y: number, height: number) => `<path fill="${color}" d="M0 ${y}h${W}v${height}H0z"/>`;
const star = ([x, y]: Point, radius: number, color: string, shape?: Partial<StarShape>) =>
  `<path fill="${color}" d="${path(starPoints(x, y, radius, { tips: 5, inner: 0.381966, ...shape }))}"/>`;

/** One large star and four small ones, each with a tip towards the large one's centre, on a grid of 30 by 20. */
function china(): string {
  const unit = H / 20;
  const small = [
    [10, 2],
    [12, 4],
    [12, 7],
    [10, 9],
  ].map(([x, y]) => {
    const turn = (Math.atan2(5 - y!, 5 - x!) * 180) / Math.PI + 90;
    return star([x! * unit, y! * unit], unit, '#ff0', { turn });
  });
  return paint('#ee1c25') + star([5 * unit, 5 * unit], 3 * unit, '#ff0') + small.join('');
}

function unitedStates(): string {
  const stripe = H / 13;
  const canton = { width: 0.76 * H, height: 7 * stripe };
  const stars = Array.from({ length: 9 }, (_, row) =>
    Array.from({ length: row % 2 === 0 ? 6 : 5 }, (__, column) => {
      const x = (canton.width / 12) * (2 * column + (row % 2 === 0 ? 1 : 2));
      return star([x, (canton.height / 10) * (row + 1)], 0.0308 * H, '#fff');
    }).join(''),
  );
  const stripes = Array.from({ length: 7 }, (_, i) => band('#b31942', 2 * i * stripe, stripe));
  return `${paint('#fff')}${stripes.join('')}<path fill="#0a3161" d="M0 0h${canton.width}v${canton.height}H0z"/>${stars.join('')}`;
}

/** The crosses of three patron saints; the red saltire lies turned against the white one, hence the quartered clip. */
function unionJack(width: number, height: number, id: string): string {
  const [cx, cy] = [width / 2, height / 2];
  const saltire = `M0 0L${width} ${height}M${width} 0L0 ${height}`;
  const cross = `M${cx} 0V${height}M0 ${cy}H${width}`;
  const quarters = `M${cx} ${cy}H${width}V${height}zM${cx} ${cy}V${height}H0zM${cx} ${cy}H0V0zM${cx} ${cy}V0H${width}z`;
  return (
    `<clipPath id="${id}-edge"><path d="M0 0h${width}v${height}H0z"/></clipPath><clipPath id="${id}-turn"><path d="${quarters}"/></clipPath>` +
    `<g clip-path="url(#${id}-edge)"><path fill="#012169" d="M0 0h${width}v${height}H0z"/>` +
    `<path stroke="#fff" stroke-width="${height / 5}" d="${saltire}"/>` +
    `<path stroke="#c8102e" stroke-width="${(height * 2) / 15}" d="${saltire}" clip-path="url(#${id}-turn)"/>` +
    `<path stroke="#fff" stroke-width="${height / 3}" d="${cross}"/><path stroke="#c8102e" stroke-width="${height / 5}" d="${cross}"/></g>`
  );
}

/** The Commonwealth star under the canton, the Southern Cross in the fly half. */
function australia(): string {
  const centre = W * 0.75;
  const seven = { tips: 7, inner: 4 / 9 };
  const cross: Point[] = [
    [centre, (H * 5) / 6],
    [centre - H / 4, (H * 7) / 16],
    [centre, H / 6],
    [centre + (H * 2) / 9, (H * 89) / 240],
  ];
  return (
    paint('#012169') +
    unionJack(W / 2, H / 2, 'canton') +
    star([W / 4, H * 0.75], H * 0.15, '#fff', seven) +
    cross.map((point) => star(point, H / 14, '#fff', seven)).join('') +
    star([centre + H / 10, (H * 13) / 24], H / 24, '#fff', { inner: 4 / 9 })
  );
}

/** Yin and yang between four trigrams that lie on the flag's diagonals. */
function korea(): string {
  const r = H / 4;
  const tilt = (Math.atan2(H, W) * 180) / Math.PI;
  const bar = r / 6;
  /** Three bars from the centre outwards; 0 is a broken one. */
  const trigram = (turn: number, bars: number[]) => {
    const drawn = bars.map((whole, i) => {
      const y = r * 1.5 + bar / 2 + i * bar * 1.5;
      return whole ? `M${-r / 2} ${y}H${r / 2}` : `M${-r / 2} ${y}H${-bar / 4}M${bar / 4} ${y}H${r / 2}`;
    });
    return `<path stroke="#000" stroke-width="${bar}" transform="rotate(${turn})" d="${drawn.join('')}"/>`;
  };
  const circle =
    `<g transform="rotate(${tilt})"><circle r="${r}" fill="#0047a0"/>` +
    `<path fill="#cd2e3a" d="M${-r} 0A${r} ${r} 0 0 1 ${r} 0A${r / 2} ${r / 2} 0 0 0 0 0A${r / 2} ${r / 2} 0 0 1 ${-r} 0Z"/></g>`;
  const signs =
    trigram(90 + tilt, [1, 1, 1]) +
    trigram(270 - tilt, [0, 1, 0]) +
    trigram(90 - tilt, [1, 0, 1]) +
    trigram(270 + tilt, [0, 0, 0]);
  return `${paint('#fff')}<g transform="translate(${W / 2} ${H / 2})">${circle}${signs}</g>`;
}

/** Crescent and five stars in a ring, all within the red half. */
function singapore(): string {
  const [cx, cy] = [0.26 * H, H / 4];
  const ring: Point = [0.363 * H, 0.253 * H];
  const stars = Array.from({ length: 5 }, (_, i) => star(at(...ring, 0.1 * H, i * 72), 0.0435 * H, '#fff'));
  return (
    `${paint('#fff')}${band('#ee2536', 0, H / 2)}<mask id="moon"><circle cx="${cx}" cy="${cy}" r="${0.177 * H}" fill="#fff"/>` +
    `<circle cx="${cx + 0.075 * H}" cy="${cy}" r="${0.172 * H}"/></mask><path fill="#fff" mask="url(#moon)" d="M0 0h${W}v${H}H0z"/>${stars.join('')}`
  );
}

/** A flower of five petals that all bend the same way, each with a star on a red thread. */
function hongKong(): string {
  const petal =
    '<path fill="#fff" d="M0 -6C-112 -58 -62 -186 42 -175C14 -158 18 -142 30 -124C46 -98 32 -74 10 -64C-14 -53 -18 -26 0 -6Z"/>' +
    '<path fill="none" stroke="#ec1b2e" stroke-width="3.5" d="M-3 -9C-38 -38 -36 -74 -20 -94"/>' +
    star([-8, -108], 16, '#ec1b2e', { turn: 32 });
  const flower = Array.from({ length: 5 }, (_, i) => `<g transform="rotate(${i * 72})">${petal}</g>`);
  return `${paint('#ec1b2e')}<g transform="translate(${W / 2} ${H / 2})">${flower.join('')}</g>`;
}

const drawings = {
  us: unitedStates(),
  hk: hongKong(),
  jp: `${paint('#fff')}<circle cx="${W / 2}" cy="${H / 2}" r="${0.3 * H}" fill="#bc002d"/>`,
  sg: singapore(),
  uk: unionJack(W, H, 'jack'),
  au: australia(),
  kr: korea(),
  th: paint('#a51931') + band('#f4f5f8', H / 6, (H * 2) / 3) + band('#2d2a4a', H / 3, H / 3),
  cn: china(),
  vn: paint('#da251d') + star([W / 2, H / 2], 0.3 * H, '#ff0'),
};

export const flags: Picture[] = Object.entries(drawings).map(([code, drawing]) => ({
  file: `flags/flag-${code}`,
  width: 48,
  height: 32,
  svg: svg(W, H, drawing),
}));
