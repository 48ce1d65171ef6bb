/**
 * A phone must never say "connected" without a tunnel, so the engine that only plays
 * one may not reach the Android bundle. Nor may the played lock, or the door that signs in by itself.
 * And updates travel over filtered, slow lines, so the export has a limit.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { builds, root } from './lib.mjs';

const source = readFileSync(join(root, 'platform/simulated/notice.ts'), 'utf8');
const notice = source.match(/'([^']{20,})'/)?.[1];
if (!notice) throw new Error('platform/simulated/notice.ts holds no text to look for');

const BROWSER_ONLY = { 'the simulated engine': notice, 'the simulated lock': 'veltraneLock', 'the door': 'veltraneAuth' };

const holds = (folder, text) => {
  const files = readdirSync(join(builds, folder), { recursive: true }).filter((name) => /\.(js|hbc)$/.test(name));
  if (files.length === 0) throw new Error(`no bundle for ${folder}`);
  return files.some((name) => readFileSync(join(builds, folder, name)).includes(text));
};

for (const [name, text] of Object.entries(BROWSER_ONLY)) {
  if (!holds('web', text)) throw new Error(`the browser build lacks ${name}: this check would find nothing`);
  if (holds('android', text)) throw new Error(`the Android bundle holds ${name}`);
}
console.log('The Android bundle is free of all that only the browser may have.');

const MAX_EXPORT_MB = 5.6;
const exported = readdirSync(join(builds, 'android'), { recursive: true });
const files = exported.map((name) => statSync(join(builds, 'android', name))).filter((entry) => entry.isFile());
const megabytes = files.reduce((sum, { size }) => sum + size, 0) / 1e6;
console.log(`The Android export weighs ${megabytes.toFixed(2)} MB; its limit is ${MAX_EXPORT_MB} MB.`);
if (megabytes > MAX_EXPORT_MB) throw new Error('the Android export is too heavy');
