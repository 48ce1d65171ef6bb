/** `npm test`: every check, from types to the browser, with one plain result at the end. */
import { spawn } from 'node:child_process';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { installChromium, installPackages, quietExpo, root } from './lib.mjs';

installPackages();
const chromium = installChromium();

/** Another `npm test` may run beside this one, and would take the builds away from under it. */
const BUILDS = `dist/test-${process.pid}`;
process.on('exit', () => rmSync(join(root, BUILDS), { recursive: true, force: true }));
// A run that is broken off leaves none of them behind either.
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit(1));

/** Steps of one stage run side by side; a stage begins when the one before has ended. */
const stages = [
  ['check:types', 'check:lint', 'check:imports'],
  ['test:unit'],
  ['build:android'],
  ['test:android'],
  ['build:web'],
  ['check:android', 'test:browser'],
];

function runStep(name) {
  const started = Date.now();
  return new Promise((resolve) => {
    const child = spawn('npm', ['run', '--silent', name], {
      cwd: root,
      env: { ...process.env, ...quietExpo, BUILDS, ...(chromium && { CHROMIUM: chromium }), FORCE_COLOR: '0' },
    });
    const output = [];
    child.stdout.on('data', (part) => output.push(part));
    child.stderr.on('data', (part) => output.push(part));
    child.on('exit', (code) => {
      const seconds = Math.round((Date.now() - started) / 1000);
      console.log(`${code === 0 ? 'ok    ' : 'FAILED'} ${name} (${seconds} s)`);
      if (code !== 0 || name === 'check:android') console.log(Buffer.concat(output).toString());
      resolve(code === 0);
    });
  });
}

const results = [];
for (const stage of stages) results.push(...(await Promise.all(stage.map(runStep))));

const passed = results.filter(Boolean).length;
console.log(`\nchecks: ${passed} passed, ${results.length - passed} failed`);
process.exit(passed === results.length ? 0 : 1);
