/** `npm start`: the local service and the app in a browser, with one command. */
import { createRequire } from 'node:module';
import { installPackages, quietExpo } from './lib.mjs';

installPackages();
Object.assign(process.env, quietExpo);

// The rest is TypeScript, which only the packages can run.
const require = createRequire(import.meta.url);
require('tsx/cjs');
require('./start/main.ts');
