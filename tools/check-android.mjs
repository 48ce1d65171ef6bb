/**
 * A phone must never say "connected" without a tunnel, so the engine that only plays
 * one may not reach the Android bundle.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './lib.mjs';

const source = readFileSync(join(root, 'platform/simulated/notice.ts'), 'utf8');
const notice = source.match(/'([^']{20,})'/)?.[1];
if (!notice) throw new Error('platform/simulated/notice.ts holds no text to look for');

const holds = (folder) => {
  const files = readdirSync(join(root, folder), { recursive: true }).filter((name) => /\.(js|hbc)$/.test(name));
  if (files.length === 0) throw new Error(`no bundle in ${folder}`);
  return files.some((name) => readFileSync(join(root, folder, name)).includes(notice));
};

if (!holds('dist/web')) throw new Error('the browser build lacks the simulated engine: this check would find nothing');
if (holds('dist/android')) throw new Error('the Android bundle holds the simulated engine');
console.log('The Android bundle is free of the simulated engine.');
