/**
 * Draws every picture of the app from its source in this folder and writes it under assets/.
 * Run it after a change: npx tsx tools/images/render.ts
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';

import { Resvg } from '@resvg/resvg-js';

import { brand } from './brand';
import { flags } from './flags';
import { icons } from './icons';
import { launcher } from './launcher';

const assets = join(import.meta.dirname, '../../assets');
const densities = [
  { suffix: '', factor: 1 },
  { suffix: '@2x', factor: 2 },
  { suffix: '@3x', factor: 3 },
];

function draw(svg: string, width: number, file: string): void {
  const png = new Resvg(svg, { fitTo: { mode: 'width', value: width } }).render().asPng();
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, png);
}

const pictures = [...brand, ...flags, ...icons];
for (const { file, width, svg } of pictures) {
  for (const { suffix, factor } of densities) {
    draw(svg, width * factor, join(assets, 'images/veltrane', `${file}${suffix}.png`));
  }
}
for (const { file, pixels, svg } of launcher) draw(svg, pixels, join(assets, `${file}.png`));

console.log(`${pictures.length + launcher.length} pictures drawn in ${relative(process.cwd(), assets) || assets}`);
