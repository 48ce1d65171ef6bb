import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { Script } from 'node:vm';
import { getConfig } from 'expo/config';

export const PROJECT = resolve(__dirname, '../..');
const SCRIPTS = join(PROJECT, process.env['BUILDS'] ?? 'dist', 'android-script/_expo/static/js/android');

function findBundle(): string {
  const name = existsSync(SCRIPTS) && readdirSync(SCRIPTS).find((file) => file.endsWith('.js'));
  if (!name) throw new Error('There is no bundle to run: "npm run test:android" exports one first.');
  return join(SCRIPTS, name);
}

const filename = findBundle();
const MODULE_HEAD = /^__d\(function ?\(.*?\) \{/gm;
let moduleCount = 0;
const text = readFileSync(filename, 'utf8').replace(MODULE_HEAD, (head) => `${head} noteEvaluated(${moduleCount++});`);

/** What ships, before it is turned into bytecode. Each module tells its number to `noteEvaluated` when it loads. */
export const bundle = new Script(text, { filename });

/** The source file of each module, by its number. */
export function readModuleFiles(): string[] {
  const { sources } = JSON.parse(readFileSync(`${filename}.map`, 'utf8')) as { sources: string[] };
  // Before the modules stand a few scripts that prepare the runtime.
  return sources.slice(-moduleCount);
}

/** What a build puts beside it. */
export const appConfig = getConfig(PROJECT, { isPublicConfig: true }).exp;
