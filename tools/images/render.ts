/**
 * Draws every picture of the app from its source in this folder and writes it under assets/.
 * Run it after a change: npx tsx tools/images/render.ts
 */
import { mkdirSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';

import { Resvg } from '@resvg/resvg-js';
import sharp from 'sharp';

import { brand } from './brand';
import { flags } from './flags';
import { icons } from './icons';
import { launcher } from './launcher';

const assets = join(import.meta.dirname, '../../assets');
/** In the app's tables, and on no screen. They travel in the smallest size only; one that is to be seen leaves this list. */
const unseen = [
  ...['splash-logo', 'connect-power', 'connect-star', 'connect-bolt', 'best-location', 'app-badge'],
  ...['disabled-dot', 'star-active', 'star-outline'].map((name) => `ic/ui003-icon-${name}`),
  ...['calendar', 'chevron-right', 'link', 'log', 'logout', 'quick-login', 'security', 'telegram'].map(
    (name) => `ic/ui008-icon-${name}`,
  ),
  'ic/ui009-icon-connect-power',
];

const densities = [
  { suffix: '', factor: 1 },
  { suffix: '@2x', factor: 2 },
  { suffix: '@3x', factor: 3 },
];

/** Pictures travel in every update. A palette of what the eye can tell apart makes them a quarter of their size. */
const TRAVELLING = { palette: true, quality: 90, effort: 10 };

async function draw(svg: string, width: number, file: string, options = {}): Promise<void> {
  const png = new Resvg(svg, { fitTo: { mode: 'width', value: width } }).render().asPng();
  mkdirSync(dirname(file), { recursive: true });
  await sharp(png).png({ ...options, compressionLevel: 9 }).toFile(file);
}

const pictures = [...brand, ...flags, ...icons];
const drawings = [
  ...pictures.flatMap(({ file, width, svg }) =>
    densities.slice(0, unseen.includes(file) ? 1 : undefined).map(({ suffix, factor }) =>
      draw(svg, width * factor, join(assets, 'images/veltrane', `${file}${suffix}.png`), TRAVELLING),
    ),
  ),
  ...launcher.map(({ file, pixels, svg }) => draw(svg, pixels, join(assets, `${file}.png`))),
];

void Promise.all(drawings).then(() => {
  console.log(`${pictures.length + launcher.length} pictures drawn in ${relative(process.cwd(), assets) || assets}`);
});
