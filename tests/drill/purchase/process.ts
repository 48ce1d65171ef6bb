import { join } from 'node:path';
import { buildSync } from 'esbuild';
import type * as AppModule from './app';
import type { DrillClock } from './clock';

export type App = typeof AppModule;

/** The modules through which the app reaches the drill. The rest of the device is that of the unit tests. */
const DOORS = [
  '@/platform/key-value',
  '@/platform/secure-store',
  '@/platform/open-url',
  '@/platform/web-view-probe',
  '@/utils/logger',
  '@/utils/fire-marker',
  '@/utils/logs/report',
  'expo-router',
  'react',
] as const;

type Doors = Record<(typeof DOORS)[number], object>;

const IN_MEMORY = [
  'files',
  'interactions',
  'http',
  'network-state',
  'app-state',
  'native-modules',
  'random',
  'app-info',
  'headless-task',
  'settings-intent',
];
const OWN_GLOBALS = 'module, require, globalThis, Date, Math, setTimeout, clearTimeout, setInterval, clearInterval';

/** One function that sets all modules up anew. Jest's registry is far too slow for thousands of starts. */
function compileApp(): (globals: object) => void {
  const { outputFiles } = buildSync({
    entryPoints: [join(__dirname, 'app.ts')],
    bundle: true,
    write: false,
    format: 'cjs',
    packages: 'external',
    external: [...DOORS],
    alias: Object.fromEntries(IN_MEMORY.map((name) => [`@/platform/${name}`, `./tests/platform/${name}`])),
    absWorkingDir: join(__dirname, '../../..'),
  });
  const source = `'use strict'; const { ${OWN_GLOBALS} } = globals;\n${outputFiles[0]?.text}`;
  return new Function('globals', source) as (globals: object) => void;
}

const setUpApp = compileApp();
const packages = new Map<string, unknown>();

function packageNamed(name: string): unknown {
  if (!packages.has(name)) packages.set(name, jest.requireActual(name));
  return packages.get(name);
}

/** As on Android, they stand still in the background, and those that fell due fire on the return. */
function createAppTimers(clock: DrillClock, isAlive: () => boolean) {
  const armed = new Map<object, number>();
  let overdue: (() => void)[] | null = null;

  const arming =
    (repeats: boolean) =>
    (work: () => void, delayMs = 0) => {
      const timer = {};
      function fire(): void {
        if (!armed.has(timer) || !isAlive()) return;
        if (overdue) return void overdue.push(fire);
        if (repeats) clock.setTimer(fire, delayMs);
        else armed.delete(timer);
        work();
      }
      armed.set(timer, delayMs);
      clock.setTimer(fire, delayMs);
      return timer;
    };
  const clear = (timer: object) => void armed.delete(timer);

  return {
    globals: { setTimeout: arming(false), setInterval: arming(true), clearTimeout: clear, clearInterval: clear },
    /** The delays of those that have neither fired nor been cleared. */
    left: () => [...armed.values()],
    freeze: () => void (overdue ??= []),
    thaw(): void {
      overdue?.forEach((fire) => clock.setTimer(fire));
      overdue = null;
    },
  };
}

interface Surroundings {
  clock: DrillClock;
  /** What the phone's own clock says. */
  now(): number;
  random: () => number;
  doors: Doors;
  isAlive(): boolean;
}

/** Starts the app with no memory at all, on timers of its own that end with it. */
export function startProcess({ clock, now, random, doors, isAlive }: Surroundings) {
  const timers = createAppTimers(clock, isAlive);
  const module = { exports: {} };
  setUpApp({
    module,
    require: (name: keyof Doors) => doors[name] ?? packageNamed(name),
    globalThis: Object.create(globalThis),
    Math: Object.create(Math, { random: { value: random } }),
    Date: class extends Date {
      static override now = now;
      constructor(time: number | string = now()) {
        super(time);
      }
    },
    ...timers.globals,
  });
  return { app: module.exports as App, timers };
}
