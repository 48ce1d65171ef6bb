import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { Script } from 'node:vm';
import { getConfig } from 'expo/config';

export const PROJECT = resolve(__dirname, '../..');
const SCRIPTS = join(PROJECT, 'dist/android-script/_expo/static/js/android');

function readBundle(): Script {
  const [name] = existsSync(SCRIPTS) ? readdirSync(SCRIPTS) : [];
  if (!name) throw new Error('There is no bundle to run: "npm run test:android" exports one first.');
  const filename = join(SCRIPTS, name);
  return new Script(readFileSync(filename, 'utf8'), { filename });
}

/** What ships, before it is turned into bytecode. */
export const bundle = readBundle();
/** What a build puts beside it. */
export const appConfig = getConfig(PROJECT, { isPublicConfig: true }).exp;
