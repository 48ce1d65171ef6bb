/** `npm start`: the local service and the app in a browser, with one command. */
import { spawn } from 'node:child_process';
import { installPackages, quietExpo, root } from './lib.mjs';

const port = process.env.PORT ?? '8081';

installPackages();

const children = [
  spawn('npx', ['tsx', 'tools/service/main.ts'], { cwd: root, stdio: 'inherit' }),
  spawn('npx', ['expo', 'start', '--web', '--port', port], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    env: { ...process.env, ...quietExpo, BROWSER: 'none' },
  }),
];

console.log(`\nThe app opens at http://localhost:${port} (the first load takes a moment).\n`);

function stop(code) {
  for (const child of children) child.kill();
  process.exit(code);
}

for (const child of children) child.on('exit', (code) => stop(code ?? 0));
process.on('SIGINT', () => stop(0));
process.on('SIGTERM', () => stop(0));
