/**
 * Runs the benchmarks of this folder: a .bench.ts file on Node.js and on the engine that phones have, a .phone.ts file
 * beside the app's own Android bundle. Fails when one of the latter finds a limit passed.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { transformSync } from '@babel/core';
import { buildSync } from 'esbuild';

const SUFFIX = '.bench.ts';
const PHONE_SUFFIX = '.phone.ts';
const HERMES = { linux: 'linux64-bin/hermes', darwin: 'osx-bin/hermes', win32: 'win64-bin/hermes.exe' };

const HERMES_PRELUDE = readFileSync(join(__dirname, 'hermes-prelude.js'), 'utf8');
/** The host build of Hermes takes today's language except for classes, async arrows and variables of a block's own. */
const HERMES_PLUGINS = ['class-static-block', 'class-properties', 'classes', 'async-to-generator', 'block-scoping'];

function bundle(entry: string): string {
  const { outputFiles } = buildSync({
    entryPoints: [entry],
    alias: { 'expo-modules-core': join(__dirname, 'expo-native.ts') },
    bundle: true,
    write: false,
    format: 'iife',
    target: 'es2022',
    define: { __DEV__: 'false' },
  });
  return outputFiles[0]?.text ?? '';
}

function forHermes(script: string): string {
  const plugins = HERMES_PLUGINS.map((name) => `@babel/plugin-transform-${name}`);
  const code = transformSync(script, { babelrc: false, configFile: false, compact: false, plugins })?.code;
  return HERMES_PRELUDE + (code ?? '');
}

function hermesBinary(): string | null {
  const binary = HERMES[process.platform as keyof typeof HERMES];
  return binary ? join('node_modules/hermes-engine-cli', binary) : null;
}

function runScript(title: string, command: string, options: readonly string[], script: string): void {
  const directory = mkdtempSync(join(tmpdir(), 'bench-'));
  try {
    const file = join(directory, 'bench.js');
    writeFileSync(file, script);
    console.log(`\n${title}`);
    execFileSync(command, [...options, file], { stdio: 'inherit' });
  } finally {
    rmSync(directory, { recursive: true });
  }
}

function find(suffix: string): string[] {
  const wanted = process.argv[2] ?? '';
  return readdirSync(__dirname).filter((file) => file.endsWith(suffix) && file.startsWith(wanted));
}

for (const name of find(SUFFIX)) {
  const script = bundle(join(__dirname, name));
  const title = name.slice(0, -SUFFIX.length);
  runScript(`${title} on Node.js`, process.execPath, [], script);
  const hermes = hermesBinary();
  if (hermes) runScript(`${title} on Hermes`, hermes, ['-O', '-w', '-Xmicrotask-queue'], forHermes(script));
}

const onPhone = find(PHONE_SUFFIX);
// An older bundle would tell of an older app.
if (onPhone.length > 0) execFileSync('npm', ['run', '-s', 'build:android-script'], { stdio: 'pipe' });
for (const name of onPhone) {
  console.log(`\n${name.slice(0, -PHONE_SUFFIX.length)} on a played phone`);
  const { status } = spawnSync(process.execPath, ['--import', 'tsx', join(__dirname, name)], { stdio: 'inherit' });
  if (status !== 0) process.exitCode = 1;
}
