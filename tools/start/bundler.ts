import { fork } from 'node:child_process';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { stripVTControlCharacters } from 'node:util';

const LISTENING = /^Waiting on (http:\S+)/;
/** The first line of a message, of the bundler or of the app's console. Others go on with the message before them. */
const MESSAGE_START = /^(?:Web | [A-Z]+ )/;
const ERROR_START = /^(?:Web )?(?: ERROR |Bundling failed)/;
const FRAME_OF_A_PACKAGE = /^\s+at .*(?:node_modules|node:|<anonymous>\)$)/;

interface BundlerOptions {
  /** It takes the first free port from this one on. */
  firstPort: string;
  servicePort: string;
  /** Shows all that the bundler says, the app's log among it, and not only errors. */
  isVerbose: boolean;
  onListening(address: string): void;
  onEnd(how: string): void;
}

/** Serves the app's browser build on the loopback address. */
export function startBundler({ firstPort, servicePort, isVerbose, onListening, onEnd }: BundlerOptions): void {
  const child = fork(join(__dirname, 'expo.cjs'), ['start', '--web', '--localhost', '--port', '0'], {
    cwd: join(__dirname, '../..'),
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
    env: {
      ...process.env,
      RCT_METRO_PORT: firstPort,
      EXPO_PUBLIC_SERVICE_PORT: servicePort,
      BROWSER: 'none',
      // Else it announces itself to the local network and fetches a debugger.
      EXPO_UNSTABLE_HEADLESS: '1',
      // Headless alone would skip that check, and say so as a warning.
      EXPO_NO_WEB_SETUP: '0',
    },
  });
  child.on('close', (code, signal) => onEnd(signal ?? `code ${code}`));

  let isInError = false;
  createInterface(child.stdout as Readable).on('line', (coloured) => {
    const line = stripVTControlCharacters(coloured);
    if (MESSAGE_START.test(line)) isInError = ERROR_START.test(line);
    if (isVerbose || (isInError && !FRAME_OF_A_PACKAGE.test(line))) console.log(line);
    const [, address] = LISTENING.exec(line) ?? [];
    if (address) onListening(address);
  });
}
