/** One picture: where it goes, its size in layout units, and its drawing. */
export interface Picture {
  file: string;
  width: number;
  height: number;
  svg: string;
}

export type Point = readonly [x: number, y: number];

/** A drawing of its own coordinate system; the renderer scales it to any size. */
export function svg(width: number, height: number, body: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">${body}</svg>`;
}

export function at(cx: number, cy: number, radius: number, degreesFromTop: number): Point {
  const angle = ((degreesFromTop - 90) * Math.PI) / 180;
  return [cx + radius * Math.cos(angle), cy + radius * Math.sin(angle)];
}

export interface StarShape {
  tips: number;
  /** How far out the corners between the tips lie, as a share of the radius. */
  inner: number;
  turn?: number;
}

/** Corners of a star, outer and inner in turn, the first one pointing up (or `turn` degrees to the right). */
export function starPoints(cx: number, cy: number, radius: number, { tips, inner, turn = 0 }: StarShape): Point[] {
  return Array.from({ length: tips * 2 }, (_, i) =>
    at(cx, cy, i % 2 === 0 ? radius : radius * inner, turn + (i * 180) / tips),
  );
}

export function path(points: readonly Point[]): string {
  return `M${points.map(([x, y]) => `${round(x)} ${round(y)}`).join('L')}Z`;
}

/** The outline of a polygon whose corner `i` is cut back by `cut(i)` and bent. */
export function softPath(points: readonly Point[], cut: (index: number) => number): string {
  const parts = points.map((corner, i) => {
    const before = towards(corner, points[(i + points.length - 1) % points.length]!, cut(i));
    const after = towards(corner, points[(i + 1) % points.length]!, cut(i));
    return `${i === 0 ? 'M' : 'L'}${pair(before)}Q${pair(corner)} ${pair(after)}`;
  });
  return `${parts.join('')}Z`;
}

export function verticalGradient(id: string, stops: readonly string[]): string {
  const marks = stops.map((color, i) => `<stop offset="${i / (stops.length - 1)}" stop-color="${color}"/>`);
  return `<linearGradient id="${id}" x1="0" y1="0" x2="0" y2="1">${marks.join('')}</linearGradient>`;
}

function towards([x, y]: Point, [tx, ty]: Point, distance: number): Point {
  const share = distance / Math.hypot(tx - x, ty - y);
  return [x + (tx - x) * share, y + (ty - y) * share];
}

function pair([x, y]: Point): string {
  return `${round(x)} ${round(y)}`;
}

function round(value: number): number {
  return Math.round(value * 1000) / 1000;
}
