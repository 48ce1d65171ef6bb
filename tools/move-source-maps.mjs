/** Takes the source maps out of the Android export, which is served as it lies, and puts them beside it. */
import { mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { builds } from './lib.mjs';

const exported = join(builds, 'android');
const kept = join(builds, 'android-maps');

rmSync(kept, { recursive: true, force: true });
mkdirSync(kept);
const maps = readdirSync(exported, { recursive: true }).filter((name) => name.endsWith('.map'));
if (maps.length === 0) throw new Error('the Android export holds no source map');
for (const map of maps) renameSync(join(exported, map), join(kept, basename(map)));
